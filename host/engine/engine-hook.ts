import type { CleanEngine } from "#api";
import { defineMessages, messages } from "#language";
import type { EngineChoice, EngineResolver } from "./contract.ts";

const engineMessages = defineMessages(
  { notConfigured: "还没配置模型:在「设置 → 模型接入」里录入 API key 并选一个默认模型" },
  {
    notConfigured:
      "No model configured yet: add an API key in Settings → Model access and pick a default model",
  },
);

const ENGINE_NOT_INJECTED =
  "没有注入模型引擎:宿主要先 setEngineResolver(桌面主进程装配 harness 时做)";

/** No engine can be used now; the message tells the user why. */
export class EngineUnavailableError extends Error {
  override name = "EngineUnavailableError";
  readonly code = "engine_unavailable";
}

let installed: EngineResolver | null = null;

/** Installs what turns a choice of model into an engine. */
export function setEngineResolver(resolver: EngineResolver | null): void {
  installed = resolver;
}

export function currentEngineResolver(): EngineResolver | null {
  return installed;
}

export function engineNotConfigured(): string {
  return messages(engineMessages).notConfigured;
}

/** The engine of a choice, or of the default model; throws `EngineUnavailableError` without one. */
export async function resolveEngine(engine: CleanEngine | null = null): Promise<EngineChoice> {
  if (!installed) throw new EngineUnavailableError(ENGINE_NOT_INJECTED);
  const outcome = await installed(engine);
  if (!outcome || "blocked" in outcome) throw new EngineUnavailableError(engineNotConfigured());
  return outcome;
}

/**
 * Why a run must wait instead of starting, or null. A resolver that is missing or fails makes it
 * wait too: the record is sound and can be read as soon as a model answers.
 */
export async function engineWaitReason(
  engine: CleanEngine | null = null,
): Promise<"no_model" | null> {
  try {
    await resolveEngine(engine);
    return null;
  } catch (error) {
    if (!(error instanceof EngineUnavailableError)) console.warn("[engine] 解析模型失败:", error);
    return "no_model";
  }
}
