import { useTranslation } from "react-i18next";
import type { AgentInfo } from "#harness";
import { agentLabel, useAgentModels, useModelPref } from "#window/lib";
import { AgentIcon, Button } from "#window/ui";
import { MenuHeader, MenuRow } from "./chip-menu.tsx";
import { resolveSelection } from "./selection.ts";

interface AgentRowsProps {
  agents: readonly AgentInfo[] | undefined;
  current: string;
  /** The level that an agent takes when none is chosen, if the user has set one. */
  preferredLevel: (agent: string) => string | null;
  /** `toModels` when the user wants to go on to the agent's models. */
  onPick: (agent: string, toModels: boolean) => void;
}

function AgentRow({
  agent,
  current,
  preferredLevel,
  onPick,
}: Omit<AgentRowsProps, "agents"> & { agent: AgentInfo }) {
  const { t } = useTranslation("model");
  const { name, available } = agent;
  const { data: catalog } = useAgentModels(available ? name : null);
  const { chipModel, thinkingLabel } = resolveSelection(
    catalog,
    useModelPref(name),
    preferredLevel(name),
  );
  const summary = [chipModel, thinkingLabel].filter(Boolean).join(" · ");
  const configure = t("modelChip.configure", { agent: agentLabel(name) });
  return (
    <div className="flex items-center">
      <MenuRow
        icon={<AgentIcon provider={name} size={16} className={available ? "" : "grayscale"} />}
        label={agentLabel(name)}
        description={available ? summary : (agent.error ?? t("modelChip.notDetected"))}
        title={(available && (agent.version ?? agent.path)) || undefined}
        isCurrent={name === current}
        disabled={!available}
        onClick={() => onPick(name, false)}
      />
      {available && (
        <Button
          variant="icon-ghost"
          size="icon-sm"
          role="menuitem"
          title={configure}
          aria-label={configure}
          onClick={() => onPick(name, true)}
        >
          ›
        </Button>
      )}
    </div>
  );
}

/** The picker's first level: who is to answer. */
export function AgentRows({ agents, ...row }: AgentRowsProps) {
  const { t } = useTranslation("model");
  return (
    <>
      <MenuHeader>PROVIDER</MenuHeader>
      {!agents && <MenuHeader>{t("modelChip.detecting")}</MenuHeader>}
      {agents?.map((agent) => (
        <AgentRow key={agent.name} agent={agent} {...row} />
      ))}
    </>
  );
}
