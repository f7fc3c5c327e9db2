import { useTranslation } from "react-i18next";
import type { ModelGroup } from "./model-groups.ts";

/** How a group's models are reached. */
export function SourceLabel({ source }: Pick<ModelGroup, "source">) {
  const { t } = useTranslation("model");
  return (
    <span className="shrink-0 font-mono text-[10px] font-normal text-hint">
      {source === "api" ? "API" : t(`agentSettings.${source}`)}
    </span>
  );
}
