/*
 * Shows that a stage or a list is empty. EmptyBoxState picks the kite for a library without
 * records and the box otherwise, and the box takes its words from TEXTS by variant. A press on the
 * button opens the file chooser, the chosen files go through `upload` to `onUpload`, and
 * `isUploading` disables the button while that runs.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { getServerInfo, uploadAccept } from "#window/lib";
import { Button, keepFocus, Spinner, useFileChooser } from "#window/ui";
import { KiteState } from "./kite-state.tsx";
import { StatePicture, type StateProps } from "./state-picture.tsx";

/**
 * Holds translation keys, not texts. Its own keys are the variants that EmptyBoxProps allows.
 */
const TEXTS = {
  graph: { title: "state.emptyTitle", description: "state.supported", button: "state.uploadFirst" },
  timeline: {
    title: "state.timelineEmptyTitle",
    description: "state.timelineEmptyDesc",
    button: "state.uploadMaterial",
  },
} as const;

interface EmptyBoxProps extends StateProps {
  variant?: keyof typeof TEXTS;
  /** Takes the chosen files in; the button rests meanwhile. Without it there is no button. */
  onUpload?: (files: File[]) => unknown;
}

function EmptyBox({ variant = "graph", onUpload, active }: EmptyBoxProps) {
  const { t } = useTranslation("states");
  const [isUploading, setIsUploading] = useState(false);
  // `upload` is declared further down, which works because function declarations are hoisted.
  const chooser = useFileChooser((files) => void upload(files), uploadAccept());
  const texts = TEXTS[variant];
  // Only the graph variant lists the supported files, so only there does the text change when the
  // server does not transcribe.
  const isWithoutAudio = variant === "graph" && !getServerInfo().transcribes;

  // `await` takes a plain value as well as a promise, so `onUpload` may be synchronous.
  async function upload(files: File[]) {
    setIsUploading(true);
    await onUpload?.(files);
    setIsUploading(false);
  }
  return (
    <div className="flex flex-col items-center text-center">
      <StatePicture scene="empty-box" box={{ width: 300, height: 200 }} active={active} />
      <h2 className="mt-1 text-[17px] font-semibold">{t(texts.title)}</h2>
      <p className="mt-2 max-w-105 text-[13px] leading-[1.7] text-balance text-hint">
        {t(isWithoutAudio ? "state.supportedWithoutAudio" : texts.description)}
      </p>
      {onUpload && (
        <div className="mt-4.5">
          <Button
            variant="pill-primary"
            size="pill-lg"
            disabled={isUploading}
            onMouseDown={keepFocus}
            onClick={chooser.choose}
          >
            {isUploading && <Spinner />}
            {t(texts.button)}
          </Button>
          {chooser.input}
        </div>
      )}
    </div>
  );
}

interface EmptyBoxStateProps extends EmptyBoxProps {
  /** The sidebar shows the records, and the library has none. */
  noRecords?: boolean;
}

/** A stage that has nothing to draw. */
export function EmptyBoxState({ noRecords, ...box }: EmptyBoxStateProps) {
  // The hook has to stay above the early return, so that it runs on every render. With `noRecords`
  // only `active` is passed on, and `variant` and `onUpload` have no effect.
  const { t } = useTranslation("states");
  if (!noRecords) return <EmptyBox {...box} />;
  return (
    <KiteState
      title={t("state.recordsEmptyTitle")}
      subtitle={t("state.recordsEmptyDesc")}
      active={box.active}
    />
  );
}
