import { memo } from "react";
import { useTranslation } from "react-i18next";
import { pickCwd, rememberCwd, useRecentCwds } from "#window/chats";
import { ContextMeter, CwdChip, ModeChip, ModelChip, SkillChip } from "#window/features/composer";
import {
  harness,
  i18n,
  setAgentPref,
  setModelPref,
  useAgentModels,
  useAgentPref,
  useAgents,
  useModelPref,
  useModelPrefs,
  useSkills,
  useStore,
} from "#window/lib";
import { toast, toastError } from "#window/ui";
import { agentRun } from "./page-state.ts";
import { newProviderOf } from "./sending/chosen-model.ts";
import { newCwd, newModeId, skill } from "./sending/new-chat.ts";

// In a chat that exists, a control shows and changes that chat; elsewhere, the next new one.
interface ControlsProps {
  sessionId: string | null;
}

function useChipChoice(sessionId: string | null) {
  const run = useStore(agentRun);
  const { data: agents } = useAgents();
  const newProvider = newProviderOf(agents, useAgentPref()[0]);
  const newModel = useModelPref(newProvider);
  const { model, thinkingOptionId } = sessionId ? run : newModel;
  return { run, agents, provider: sessionId ? run.provider : newProvider, model, thinkingOptionId };
}

const tellIfLater =
  (text: "modelNextTurn" | "modeNextTurn") => (answer: { appliesNextTurn: boolean }) =>
    answer.appliesNextTurn && toast(i18n.t(`workspace:workspace.${text}`));

function changeAgent(name: string): void {
  setAgentPref(name);
  newModeId.set(null); // Each agent has modes of its own.
}

export const ModelControl = memo(function ModelControl({
  sessionId,
  mayAsk,
}: ControlsProps & { mayAsk: (agent: string) => boolean }) {
  const { t } = useTranslation("workspace");
  const { agents, provider, model, thinkingOptionId } = useChipChoice(sessionId);
  const { data: catalog, isPending } = useAgentModels(
    provider && mayAsk(provider) ? provider : null,
  );
  const { data: choice } = useModelPrefs();
  if (!provider) return null;

  const changeModel = (model: string | null, thinkingOptionId: string | null) => {
    if (!sessionId) setModelPref(provider, { model, thinkingOptionId });
    else
      harness
        .rpc("session/set-model", { sessionId, model, thinkingOptionId })
        .then(tellIfLater("modelNextTurn"), toastError);
  };
  return (
    <ModelChip
      agents={agents}
      provider={provider}
      locked={sessionId !== null}
      onChangeAgent={changeAgent}
      catalog={catalog}
      loading={isPending}
      model={model}
      thinkingOptionId={thinkingOptionId}
      preferredThinkingOptionId={choice?.prefs.defaultThinkingOptionId ?? null}
      onChange={changeModel}
      noDefaultDescription={provider === "kestrilon" ? t("workspace.noDefaultModel") : undefined}
    />
  );
});

function FolderControl({ sessionId }: ControlsProps) {
  const run = useStore(agentRun);
  const chosen = useStore(newCwd);
  const { data: recents = [] } = useRecentCwds();
  // The coding agents' own files are bound to the folder of the first run.
  if (sessionId && (!run.provider || run.runs > 0)) return null;

  function changeCwd(cwd: string | null): void {
    if (cwd) rememberCwd(cwd);
    if (sessionId) harness.rpc("session/set-cwd", { sessionId, cwd }).catch(toastError);
    else newCwd.set(cwd);
  }
  return (
    <CwdChip
      value={sessionId ? (run.cwdManaged ? null : run.cwd) : chosen}
      recents={recents}
      disabled={run.running}
      onChange={changeCwd}
      onPick={() => void pickCwd().then((cwd) => cwd && changeCwd(cwd), toastError)}
    />
  );
}

/** Mode, skill and working folder. */
export const ChatControls = memo(function ChatControls({ sessionId }: ControlsProps) {
  const { run, agents, provider } = useChipChoice(sessionId);
  const agent = agents?.find(({ name }) => name === provider);
  const chosenMode = useStore(newModeId);
  const modeId = sessionId ? run.modeId : (chosenMode ?? agent?.defaultModeId);
  const { data: skills } = useSkills();
  const chosenSkill = useStore(skill);

  function changeMode(modeId: string): void {
    if (sessionId)
      harness
        .rpc("session/set-mode", { sessionId, modeId })
        .then(tellIfLater("modeNextTurn"), toastError);
    else newModeId.set(modeId);
  }
  return (
    <>
      {agent && modeId && (
        <>
          <ModeChip
            modes={agent.modes}
            value={modeId}
            capabilities={agent.capabilities}
            onChange={changeMode}
          />
          <SkillChip
            skills={skills}
            value={chosenSkill}
            disabled={run.running}
            onChange={skill.set}
          />
        </>
      )}
      <FolderControl sessionId={sessionId} />
    </>
  );
});

export const MeterControl = memo(function MeterControl({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("workspace");
  const { run, provider, model } = useChipChoice(sessionId);
  const { data: catalog } = useAgentModels(run.contextUsage && provider);
  const used = model ?? (provider === "kestrilon" ? catalog?.defaultModelId : null);
  const listed = catalog?.models.find(({ id }) => id === used)?.contextWindow;
  const usage = run.contextUsage && {
    ...run.contextUsage,
    window: listed ?? run.contextUsage.window,
  };
  const notes: Partial<Record<string, string>> = t("workspace.contextNote", {
    returnObjects: true,
  });
  return <ContextMeter usage={usage} note={notes[provider ?? ""]} />;
});
