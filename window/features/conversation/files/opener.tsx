import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";

interface OpenerProps {
  onOpen: (() => void) | undefined;
  className: string;
  children: ReactNode;
}

/** The head of a file's card: a button where the file can be opened. */
export function Opener({ onOpen, className, children }: OpenerProps) {
  const { t } = useTranslation("agent");
  if (!onOpen) return <div className={className}>{children}</div>;
  return (
    <button
      type="button"
      title={t("sourceState.preview")}
      className={`focus-ring cursor-pointer rounded-sm text-left hover:text-accent ${className}`}
      onClick={onOpen}
    >
      {children}
    </button>
  );
}
