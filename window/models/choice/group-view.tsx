import { Check, ChevronLeft } from "lucide-react";
import type { ComponentProps } from "react";
import { useTranslation } from "react-i18next";
import type { ModelEntry } from "#harness";
import {
  Button,
  classes,
  Input,
  ModelBrandIcon,
  RovingList,
  useChange,
  useSearchText,
} from "#window/ui";
import { saveDefaultModel } from "../model-changes.ts";
import { ThinkingChoice } from "../thinking-choice.tsx";
import { modelMatches, selectionIn, type ActiveModel, type ModelGroup } from "./model-groups.ts";
import { SourceLabel } from "./source-label.tsx";

interface GroupViewProps {
  group: ModelGroup;
  active: ActiveModel;
  onBack: () => void;
}

/** The models of one group; a press makes one the default. */
export function GroupView({ group, active, onBack }: GroupViewProps) {
  const { t } = useTranslation(["model", "settings"]);
  const [search, field] = useSearchText();
  const { mutate, isPending } = useChange(saveDefaultModel);
  const { selected, standard, level } = selectionIn(group, active);
  const thinker = selected ?? standard;
  const query = search.trim().toLocaleLowerCase();
  const matching = group.models.filter((model) => modelMatches(model, query));
  const searchLabel = t("settings:overview.searchModels");

  function save({ id }: ModelEntry, thinkingOptionId: string | null = null): void {
    mutate({ id: group.source === "local" ? `${group.agent}/${id}` : id, thinkingOptionId });
  }

  return (
    <div className="space-y-2.5">
      <Button
        variant="text"
        size="inline"
        className="gap-1.5 px-0 text-[13px] text-ink"
        onClick={onBack}
      >
        <ChevronLeft size={15} aria-hidden />
        <ModelBrandIcon brand={group.brand} size={18} />
        {group.name} · <SourceLabel source={group.source} />
      </Button>
      <Input
        autoFocus
        variant="soft"
        aria-label={searchLabel}
        placeholder={searchLabel}
        {...field}
      />
      {/* Not `disabled` while a save runs: the pressed button would lose the focus. */}
      <div
        aria-busy={isPending}
        aria-disabled={isPending}
        className={classes("space-y-2.5", isPending && "opacity-55")}
      >
        <RovingList role="group" aria-label={group.name} className="max-h-70 overflow-y-auto">
          {!query && standard && (
            <Choice
              label={t("modelChip.defaultModel")}
              detail={t("modelChip.currentIs", { label: standard.label })}
              onClick={() => save(standard)}
            />
          )}
          {matching.map((model) => (
            <Choice
              key={model.id}
              role="radio"
              aria-checked={model === selected}
              label={model.label}
              detail={model.description}
              onClick={() => save(model)}
            />
          ))}
          {matching.length === 0 && (
            <p className="px-2.5 py-2 text-[12px] text-hint">
              {group.error ??
                t(group.loading ? "modelChip.querying" : "settings:overview.noMatchingModels")}
            </p>
          )}
        </RovingList>
        {thinker && thinker.thinkingOptions.length > 0 && (
          <ThinkingChoice
            label={t("modelChip.thinking")}
            model={thinker}
            value={level?.id ?? null}
            onChange={(thinkingOptionId) => save(thinker, thinkingOptionId)}
          />
        )}
      </div>
    </div>
  );
}

interface ChoiceProps extends ComponentProps<"button"> {
  label: string;
  detail: string | undefined;
}

function Choice({ label, detail, ...props }: ChoiceProps) {
  return (
    <Button
      variant="menu"
      size="auto"
      className="flex flex-row items-center gap-2 [--ring-offset:-2px] aria-checked:bg-ink/8"
      {...props}
    >
      <span className="min-w-0 flex-1">
        <span className="block truncate text-[12.5px]">{label}</span>
        {detail && <span className="block truncate text-[11.5px] text-hint">{detail}</span>}
      </span>
      {props["aria-checked"] && <Check size={14} aria-hidden className="text-accent" />}
    </Button>
  );
}
