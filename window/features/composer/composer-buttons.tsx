import { CornerDownLeft, ListPlus, Paperclip, Square } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button, keepFocus, Spinner, Tooltip, useFileChooser, type ButtonProps } from "#window/ui";

function IconButton({ label, ...props }: ButtonProps & { label: string }) {
  return (
    <Tooltip content={label}>
      <Button
        variant="composer-icon"
        size="icon-26"
        aria-label={label}
        onMouseDown={keepFocus}
        {...props}
      />
    </Tooltip>
  );
}

export function QueueButton(props: { label: string; disabled: boolean; onClick: () => void }) {
  return (
    <IconButton {...props}>
      <ListPlus size={15} />
    </IconButton>
  );
}

export function UploadButton({ onFiles }: { onFiles: (files: File[]) => void }) {
  const { t } = useTranslation("composer");
  const { input, choose } = useFileChooser(onFiles);
  return (
    <>
      {input}
      <IconButton label={t("composer.upload")} onClick={choose}>
        <Paperclip size={14} />
      </IconButton>
    </>
  );
}

export function StopButton({ onClick }: { onClick?: (() => void) | undefined }) {
  const { t } = useTranslation("composer");
  return (
    <IconButton label={t("composer.abort")} data-tone="danger" onClick={onClick}>
      <Square size={12} fill="currentColor" strokeWidth={3} strokeLinejoin="round" />
    </IconButton>
  );
}

interface SendButtonProps {
  label: string;
  busy: boolean;
  disabled: boolean;
  onClick: () => void;
}

export function SendButton({ busy, disabled, ...props }: SendButtonProps) {
  return (
    <IconButton data-tone={disabled ? undefined : "accent"} disabled={disabled} {...props}>
      {busy ? <Spinner /> : <CornerDownLeft size={15} />}
    </IconButton>
  );
}
