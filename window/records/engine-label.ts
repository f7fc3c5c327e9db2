import { useTranslation } from "react-i18next";
import type { CleanEngine } from "#api";
import { agentLabel, useAgentModels, withoutVendor } from "#window/lib";

export interface EngineLabel {
  vendor: string;
  model: string | null;
}

/** The names of the model that reads a record. Until its catalogue has arrived they are its ids. */
export function useCleanEngineLabel(engine: CleanEngine | null | undefined): EngineLabel | null {
  const { t } = useTranslation("model");
  const catalogue = useAgentModels(engine?.model ? engine.provider : null).data;
  if (!engine) return null;
  const { provider, model } = engine;
  const entry = catalogue?.models.find(({ id }) => id === model);
  if (provider !== "kestrilon") {
    const vendor = t("defaultModel.local", { agent: agentLabel(provider) });
    return { vendor, model: entry?.label ?? model };
  }
  if (!model) return { vendor: agentLabel(provider), model: null };

  const [vendorId = "", ...modelId] = model.split("/");
  const vendor = entry?.description ?? agentLabel(vendorId);
  return { vendor, model: withoutVendor(entry?.label ?? modelId.join("/"), vendor) };
}

/** "Cleaned with …"; null without an engine. */
export function useEngineText(engine: CleanEngine | null | undefined): string | null {
  const { t } = useTranslation("agent");
  const label = useCleanEngineLabel(engine);
  if (!label) return null;
  const { vendor, model } = label;
  // A model's own name often begins with its vendor's.
  if (model?.startsWith(`${vendor} `)) return t("ingest.engineVendor", { vendor: model });
  return model ? t("ingest.engine", { vendor, model }) : t("ingest.engineVendor", { vendor });
}
