import { useTranslation } from "react-i18next";
import type { CallPolicy } from "#vocabulary";
import { Button, confirm, toast } from "#window/ui";
import { CardLink } from "./card.tsx";
import { labelText } from "./labels.ts";
import { useOperate } from "./operate.ts";

interface PolicyActionsProps {
  kind: "node" | "event";
  id: string;
  callPolicy: string;
  /** Not called when the row has gone, or shows another memory, by the time of the answer. */
  onForgotten?: (() => void) | undefined;
  onMarkMaterial?: (() => void) | undefined;
}

const row = "flex flex-wrap items-center justify-end gap-2 border-t border-stone pt-3";

function PolicyRow({ kind, id, callPolicy, onForgotten, onMarkMaterial }: PolicyActionsProps) {
  const { t } = useTranslation("memory", { keyPrefix: "memory" });
  const growth = useTranslation("graph", { keyPrefix: "graph.growth" }).t;
  const { mutate, isPending } = useOperate(kind, id);
  function setPolicy(policy: CallPolicy, onSuccess?: () => void): void {
    if (isPending) return;
    mutate({ operation: "restrict", patch: { callPolicy: policy }, reason: "" }, { onSuccess });
  }

  async function forget() {
    if (isPending) return;
    const isConfirmed = await confirm({
      title: t(kind === "event" ? "forgetEventTitle" : "forgetNodeTitle"),
      description: t("forgetDesc"),
      confirmText: t("forget"),
    });
    if (!isConfirmed) return;
    setPolicy("restricted", () => {
      // Lists go on showing it as before.
      toast(labelText("callPolicy", "restricted"), "success");
      onForgotten?.();
    });
  }

  const state = (
    <span className="mr-auto text-[11px] text-hint">{labelText("callPolicy", callPolicy)}</span>
  );
  if (callPolicy === "restricted")
    return (
      <div className={row}>
        {state}
        <Button
          variant="pill"
          size="pill-sm"
          title={t("restoreTitle")}
          aria-disabled={isPending}
          onClick={() => setPolicy("normal")}
        >
          {t("restore")}
        </Button>
      </div>
    );

  const isSensitive = callPolicy === "soft_only";
  return (
    <div className={row}>
      {onMarkMaterial ? (
        <CardLink className="mr-auto" onClick={() => onMarkMaterial()}>
          {growth("manageMaterial")} ↗
        </CardLink>
      ) : (
        isSensitive && state
      )}
      <span className="flex gap-2">
        <Button
          data-once
          variant="settings-choice"
          size="pill-sm"
          title={t("sensitiveTitle")}
          data-active={isSensitive}
          aria-disabled={isPending}
          onClick={() => setPolicy(isSensitive ? "normal" : "soft_only")}
        >
          {t(isSensitive ? "unmarkSensitive" : "markSensitive")}
        </Button>
        <Button
          variant="pill-danger"
          size="pill-sm"
          aria-disabled={isPending}
          onClick={() => void forget()}
        >
          {t("forget")}
        </Button>
      </span>
    </div>
  );
}

/** Marks a memory as sensitive, forgets it or restores it. */
export function MemoryPolicyActions(props: PolicyActionsProps) {
  return <PolicyRow key={props.id} {...props} />;
}
