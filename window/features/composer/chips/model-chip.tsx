import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { AgentInfo, ModelCatalog } from "#harness";
import { agentLabel, type ModelPreference } from "#window/lib";
import { AgentIcon } from "#window/ui";
import { AgentRows } from "./agent-rows.tsx";
import { ChipMenu, MenuHeader, MenuRow } from "./chip-menu.tsx";
import { resolveSelection } from "./selection.ts";
import { ThinkingChip } from "./thinking-chip.tsx";

interface ModelChipProps extends ModelPreference {
  agents: readonly AgentInfo[] | undefined;
  provider: string;
  /** The chat exists, and keeps its agent. */
  locked: boolean;
  onChangeAgent: (agent: string) => void;
  catalog: ModelCatalog | undefined;
  loading: boolean;
  /** The user's default level for the program's own agent. */
  preferredThinkingOptionId: string | null;
  onChange: (model: string | null, thinkingOptionId: string | null) => void;
  /** Stands under "Default model" when the catalogue names none. */
  noDefaultDescription?: string | undefined;
}

function ModelRows({
  catalog,
  loading,
  model,
  thinkingOptionId,
  noDefaultDescription,
  onChange,
}: ModelChipProps) {
  const { t } = useTranslation("model");
  const { models = [], defaultModelId = null } = catalog ?? {};
  const entry = (wanted: string | null) =>
    models.find(({ id }) => id === (wanted ?? defaultModelId));
  const standard = defaultModelId
    ? t("modelChip.currentIs", { label: entry(null)?.label ?? defaultModelId })
    : (noDefaultDescription ?? t("modelChip.noDefaultCli"));

  /** The chosen level stays where the new model has it. */
  function pick(id: string | null) {
    const levels = (entry(id) ?? models[0])?.thinkingOptions ?? [];
    onChange(id, levels.find((level) => level.id === thinkingOptionId)?.id ?? null);
  }
  return (
    <div className="max-h-70 overflow-y-auto">
      <MenuRow
        label={t("modelChip.defaultModel")}
        description={standard}
        isCurrent={model === null}
        onClick={() => pick(null)}
      />
      {models.map(({ id, label, description }) => (
        <MenuRow
          key={id}
          label={label}
          description={description}
          isCurrent={id === model}
          onClick={() => pick(id)}
        />
      ))}
      {!models.length && loading && <MenuHeader>{t("modelChip.querying")}</MenuHeader>}
    </div>
  );
}

/** Who answers, with which model, and whether it thinks first. */
export function ModelChip(props: ModelChipProps) {
  const { agents, provider, locked, catalog, model, onChange } = props;
  const { t } = useTranslation(["model", "agent"]);
  const [showsAgents, setShowsAgents] = useState(false);
  // Any other agent is a choice, also the only one left when the remembered agent was uninstalled.
  const hasAgentLevel =
    !locked && (!agents || agents.some(({ name, available }) => available && name !== provider));
  const preferredLevel = (agent: string) =>
    agent === "kestrilon" ? props.preferredThinkingOptionId : null;
  const selection = resolveSelection(catalog, props, preferredLevel(provider));
  const agent = agentLabel(provider);
  const icon = <AgentIcon provider={provider} size={15} />;
  const header = t("modelChip.modelHeader", { agent });

  function menu(close: () => void) {
    if (showsAgents && hasAgentLevel) {
      const pick = (name: string, toModels: boolean) => {
        if (name !== provider) props.onChangeAgent(name);
        if (toModels) setShowsAgents(false);
        else close();
      };
      return (
        <AgentRows
          agents={agents}
          current={provider}
          preferredLevel={preferredLevel}
          onPick={pick}
        />
      );
    }
    return (
      <>
        {hasAgentLevel ? (
          <MenuRow
            className="text-[11px] text-hint"
            icon={<>‹ {icon}</>}
            label={header}
            onClick={() => setShowsAgents(true)}
          />
        ) : (
          <MenuHeader title={locked ? t("modelChip.locked") : undefined}>
            {icon}
            {header}
          </MenuHeader>
        )}
        <ModelRows
          {...props}
          onChange={(...choice) => {
            close();
            onChange(...choice);
          }}
        />
      </>
    );
  }

  return (
    <>
      <ChipMenu
        icon={icon}
        text={selection.chipModel ?? "…"}
        className="pl-1.5"
        title={t("agent:chips.pickModel") + (locked ? t("modelChip.lockedSuffix") : "")}
        aria-label={`${agent} · ${selection.chipModel ?? t("modelChip.model")}`}
        onOpen={() => setShowsAgents(true)}
      >
        {menu}
      </ChipMenu>
      <ThinkingChip
        provider={provider}
        selection={catalog ? selection : null}
        value={props.thinkingOptionId}
        onChange={(level) => onChange(model, level)}
      />
    </>
  );
}
