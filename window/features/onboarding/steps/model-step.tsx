import { useTranslation } from "react-i18next";
import { agentLabel, useAgentModels, useAgents } from "#window/lib";
import { preferredHostedModel } from "#window/models";
import { Button, hostedModelBrand, ModelBrandIcon, Spinner } from "#window/ui";
import { Rise, StepHead } from "../blocks.tsx";

interface ModelStepProps {
  choice: string;
  onChoice: (agent: string) => void;
}

/** Chooses the agent. No coding agent is started for this: its models are asked for at the end. */
export function ModelStep({ choice, onChoice }: ModelStepProps) {
  const { t } = useTranslation("onboarding", { keyPrefix: "onboarding" });
  const { data: agents = [], isPending } = useAgents();
  const { data: own } = useAgentModels("kestrilon");
  const hosted = preferredHostedModel(own);
  const local = agents.filter(({ name }) => name !== "kestrilon");
  const detected = local.some(({ available }) => available) ? "modelFound" : "modelNone";

  const options = [
    {
      id: "kestrilon",
      label: hosted?.label ?? agentLabel("kestrilon"),
      brand: hosted ? hostedModelBrand(hosted.id) : "kestrilon",
      tag: hosted ? t("builtIn") : "API",
      enabled: true,
    },
    ...local.map(({ name, available }) => ({
      id: name,
      label: agentLabel(name),
      brand: name,
      tag: t(available ? "local" : "notInstalled"),
      enabled: available,
    })),
  ];

  return (
    <>
      <StepHead step="model" title={t("modelTitle")}>
        {isPending && <Spinner size={12} className="mr-2" />}
        {hosted && t("modelHosted")}
        {own?.models.length === 0 && t("modelToConnect")}
        {t(isPending ? "modelDetecting" : detected)}
      </StepHead>
      <Rise order={3}>
        <div role="radiogroup" aria-label={t("models")} className="flex flex-wrap gap-2.5">
          {options.map(({ id, label, brand, tag, enabled }) => (
            <Button
              key={id}
              role="radio"
              variant="chip"
              className="h-10 px-4 text-[13px] disabled:border-dashed disabled:text-hint disabled:opacity-100"
              aria-checked={id === choice}
              data-active={id === choice}
              disabled={!enabled}
              onClick={() => onChoice(id)}
            >
              <ModelBrandIcon brand={brand} size={16} />
              {label} <span className="font-mono text-[10px] text-hint">{tag}</span>
            </Button>
          ))}
        </div>
      </Rise>
    </>
  );
}
