import { useLocale } from "#window/lib";
import { classes } from "#window/ui";
import { labelText, partitionOf, speakerLabel, stateLabel, type MemoryDetail } from "./labels.ts";

function Tag({ text, tone = "text-hint", title }: { text: string; tone?: string; title?: string }) {
  return (
    <span
      title={title}
      className={classes("rounded-full border border-current/35 px-2 py-0.5 text-[10px]", tone)}
    >
      {text}
    </span>
  );
}

interface StateLineProps {
  detail: MemoryDetail;
  showAttribution?: boolean;
}

/** Whose a memory is, whether it was checked, its state and who may recall it: one tag for each. */
export function MemoryStateLine({ detail, showAttribution = true }: StateLineProps) {
  useLocale();
  const { assertedBy, assertedName, verificationStatus, callPolicy } = detail;
  const partition = partitionOf(assertedBy, detail.stance);
  const whose = labelText("partition", partition);
  const stance = labelText("stance", detail.stance);
  const state = stateLabel(detail);
  return (
    <div className="flex flex-wrap gap-1.5 empty:hidden">
      {showAttribution && (
        <Tag
          text={partition === "user" ? `${whose} · ${stance}` : whose}
          tone={partition === "user" ? "text-accent" : undefined}
          title={`${speakerLabel(assertedBy, assertedName)} · ${stance}`}
        />
      )}
      {verificationStatus !== "unverified" && (
        <Tag
          text={labelText("verify", verificationStatus)}
          tone={verificationStatus === "disputed" ? "text-error" : "text-success"}
        />
      )}
      {state && <Tag text={state} tone="text-warning" />}
      {callPolicy !== "normal" && <Tag text={labelText("callPolicy", callPolicy)} />}
    </div>
  );
}
