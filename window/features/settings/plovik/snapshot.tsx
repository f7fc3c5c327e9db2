// One revision of a meeting as it was delivered. All of it is shown as plain text.
import { ChevronRight } from "lucide-react";
import { memo, useEffect, useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { PlovikMeetingPackage } from "#api";
import { classes } from "#window/ui";

const SENTENCES_AT_ONCE = 100;

type Revision = { snapshot: PlovikMeetingPackage };

/** Its content is made only while it is open. */
export function Fold({ title, children }: { title: string; children: ReactNode }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="focus-ring flex cursor-pointer rounded-[3px] items-center gap-1.5 text-[12px] text-hint hover:text-ink"
      >
        <ChevronRight size={12} aria-hidden className={classes(isOpen && "rotate-90")} />
        {title}
      </button>
      {isOpen && <div className="mt-2 pl-4.5">{children}</div>}
    </div>
  );
}

export function Snapshot({ snapshot, title }: Revision & { title: string }) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  const { report } = snapshot.summary;
  const { headline: _, ...shown } = report;
  return (
    <div className="space-y-3 text-[12.5px] leading-5">
      <h3 className="text-[13px] font-semibold">{title}</h3>
      <ReportValue value={shown} isTop />
      <Fold title={t("transcript")}>
        <Transcript snapshot={snapshot} />
      </Fold>
      <Fold title={t("speakers")}>
        <ReportValue value={snapshot.speakers} />
      </Fold>
      <Fold title={t("rawReport")}>
        <div className="font-mono text-[11px] wrap-anywhere text-hint">
          <p>{t("revision", { revision: snapshot.revision })}</p>
          <pre className="whitespace-pre-wrap">{JSON.stringify(report, null, 2)}</pre>
        </div>
      </Fold>
    </div>
  );
}

/** Reports may bring keys and shapes that are newer than this program. */
function ReportValue({ value, isTop = false }: { value: unknown; isTop?: boolean }) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  if (value === null || value === undefined) return "—";
  if (typeof value !== "object") {
    const text = typeof value === "string" ? value : JSON.stringify(value);
    return <span className="wrap-anywhere whitespace-pre-wrap">{text}</span>;
  }
  if (Array.isArray(value)) {
    if (value.length === 0) return "—";
    return (
      <ul className="space-y-2">
        {value.map((entry: unknown, index) => (
          <li key={index} className="border-l-2 border-stone pl-3">
            <ReportValue value={entry} />
          </li>
        ))}
      </ul>
    );
  }
  const labels = new Map(Object.entries(t("reportLabels", { returnObjects: true })));
  const entries = Object.entries(value).filter(([key]) => key !== "version" && key !== "language");
  return (
    <dl className={isTop ? "space-y-3" : "space-y-0.5"}>
      {entries.map(([key, entry]) => (
        <div key={key} className={classes(!isTop && "flex gap-3")}>
          <dt
            className={
              isTop ? "mb-1 font-semibold text-hint" : "w-20 shrink-0 wrap-anywhere text-hint"
            }
          >
            {labels.get(key) ?? key}
          </dt>
          <dd className="min-w-0">
            <ReportValue value={entry} />
          </dd>
        </div>
      ))}
    </dl>
  );
}

function startTime(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** A long one fills over several frames. */
function Transcript({ snapshot }: Revision) {
  const [blocks, setBlocks] = useState(1);
  const isWhole = blocks * SENTENCES_AT_ONCE >= snapshot.utterances.length;
  useEffect(() => {
    if (isWhole) return undefined;
    const frame = requestAnimationFrame(() => setBlocks(blocks + 1));
    return () => cancelAnimationFrame(frame);
  }, [blocks, isWhole]);
  return Array.from({ length: blocks }, (_, block) => (
    <Sentences key={block} snapshot={snapshot} from={block * SENTENCES_AT_ONCE} />
  ));
}

const Sentences = memo(function Sentences({ snapshot, from }: Revision & { from: number }) {
  const names = new Map(snapshot.speakers.map(({ label, name }) => [label, name]));
  const sentences = snapshot.utterances.slice(from, from + SENTENCES_AT_ONCE);
  return (
    <div className="[contain-intrinsic-size:auto_4800px] [content-visibility:auto]">
      {sentences.map(({ id, speaker, startMs, text }) => (
        <p key={id} className="pb-2 wrap-anywhere whitespace-pre-wrap">
          <span className="block text-[11px] text-hint tabular-nums">
            {`${startTime(startMs)} · ${names.get(speaker) || speaker}`}
          </span>
          {text}
        </p>
      ))}
    </div>
  );
});
