import { Cable, FileText, MessageSquareText, Mic } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { getServerInfo } from "#window/lib";
import { Button, MonoTag, Textarea, useFileChooser } from "#window/ui";
import { Rise, StepHead } from "../blocks.tsx";
import {
  acceptOf,
  emptyDraft,
  fits,
  type FileMethod,
  type FirstMemoryDraft,
} from "../first-memory.ts";
import { ChoiceCard } from "./choice-card.tsx";

const METHODS = [
  ["file", FileText],
  ["audio", Mic],
  ["paste", MessageSquareText],
  ["external", Cable],
] as const;

const useTexts = () => useTranslation("onboarding", { keyPrefix: "onboarding.firstMemory" }).t;

interface FirstMemoryStepProps {
  draft: FirstMemoryDraft | null;
  onChange: (draft: FirstMemoryDraft) => void;
}

/** Collects what the library gets when the guide ends. */
export function FirstMemoryStep({ draft, onChange }: FirstMemoryStepProps) {
  const t = useTexts();
  const { transcribes } = getServerInfo();
  return (
    <>
      <StepHead step="first-memory" title={t("title")}>
        {t("lead")}
      </StepHead>
      <Rise order={3}>
        <div className="grid grid-cols-[repeat(auto-fit,minmax(160px,1fr))] gap-2.5">
          {METHODS.filter(([kind]) => kind !== "audio" || transcribes).map(([kind, Icon]) => (
            <ChoiceCard
              key={kind}
              aria-pressed={kind === draft?.kind}
              data-active={kind === draft?.kind}
              icon={<Icon size={18} strokeWidth={1.6} aria-hidden className="mb-1 text-accent" />}
              heading={t(`methods.${kind}.title`)}
              detail={t(`methods.${kind}.detail`)}
              onClick={() => kind === draft?.kind || onChange(emptyDraft(kind))}
            />
          ))}
        </div>
        {/* Its room is kept free, so that the cards don't move away under the pointer. */}
        <div className="mt-4 min-h-36">{draft && <Method draft={draft} onChange={onChange} />}</div>
      </Rise>
    </>
  );
}

function Method({ draft, onChange }: FirstMemoryStepProps & { draft: FirstMemoryDraft }) {
  const t = useTexts();
  if (draft.kind === "paste")
    return (
      <Textarea
        rows={4}
        className="block resize-none rounded-card bg-surface/60"
        aria-label={t("methods.paste.title")}
        placeholder={t("pastePlaceholder")}
        value={draft.text}
        onChange={({ target }) => onChange({ kind: "paste", text: target.value })}
      />
    );
  if (draft.kind === "external")
    return (
      <p className="flex items-baseline gap-3 rounded-card border border-stone-strong px-4 py-3.5 text-[12.5px] text-hint">
        <MonoTag className="text-accent">API</MonoTag>
        {t("externalHint")}
      </p>
    );
  const { kind, files } = draft;
  return (
    <FileArea
      key={kind}
      method={kind}
      files={files}
      onFiles={(all) => onChange({ kind, files: all })}
    />
  );
}

interface FileAreaProps {
  method: FileMethod;
  files: File[];
  onFiles: (files: File[]) => void;
}

function FileArea({ method, files, onFiles }: FileAreaProps) {
  const t = useTexts();
  const [isRefused, setIsRefused] = useState(false);
  const isAudio = method === "audio";
  const { transcribes } = getServerInfo();
  const names = files.map(({ name }) => name).join(", ");

  function add(more: File[]): void {
    if (more.length === 0) return;
    const allFit = more.every((file) => fits(method, file));
    setIsRefused(!allFit);
    if (allFit) onFiles([...files, ...more]);
  }
  const chooser = useFileChooser(add, acceptOf(method));

  return (
    <div
      className="space-y-2 text-[12px]"
      onDrop={({ dataTransfer }) => add([...dataTransfer.files])}
    >
      {chooser.input}
      <Button
        variant="ghost"
        fullWidth
        className="flex h-20 border-dashed font-normal text-paper"
        onClick={chooser.choose}
      >
        {t(isAudio ? "pickAudio" : "pickFiles")}
      </Button>
      {names && (
        <div className="flex items-center gap-3">
          <span title={names} className="truncate">
            {names}
          </span>
          <Button
            variant="text-danger"
            size="inline"
            className="text-[12px]"
            onClick={() => onFiles([])}
          >
            {t("clear")}
          </Button>
        </div>
      )}
      <p role="status" className="text-error">
        {isRefused && t(isAudio ? "invalidAudio" : transcribes ? "invalidFile" : "invalidText")}
      </p>
    </div>
  );
}
