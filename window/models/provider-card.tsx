import { ChevronRight } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { CustomEndpoint, ModelEntry, ProviderInfo } from "#harness";
import { Button, classes, confirm, ModelBrandIcon, RovingList, useChange } from "#window/ui";
import { removeEndpoint } from "./endpoint-changes.ts";
import { EndpointModels } from "./endpoint-models.tsx";
import { KeyForm } from "./key-form.tsx";
import { deleteKey, saveKey, type ModelChoice } from "./model-changes.ts";
import { RELAY_ID } from "./model-ids.ts";
import { ModelRow } from "./model-row.tsx";

interface ProviderCardProps {
  info: ProviderInfo;
  /** What the user registered, when the vendor is an endpoint of his own. */
  endpoint: CustomEndpoint | undefined;
  /** What the vendor offers. */
  models: ModelEntry[];
  defaultModel: string | null;
  open: boolean;
  /** The user has just added it: the page moves to it. */
  isNew: boolean;
  onToggle: (open: boolean) => void;
  onPick: (choice: ModelChoice) => void;
}

/** A connected vendor with its key and its models. */
export function ProviderCard(props: ProviderCardProps) {
  const { info, endpoint, models, defaultModel, open, isNew, onToggle, onPick } = props;
  const { t } = useTranslation("model");
  const card = useRef<HTMLLIElement>(null);
  useEffect(() => {
    if (isNew) card.current?.scrollIntoView();
  }, [isNew]);
  const [isKeyAsked, setIsKeyAsked] = useState(false);
  const { name, modelCount, baseUrl } = info;
  const isEndpoint = info.kind === "custom";
  const count = t("modelAccess.modelCount", { count: modelCount });
  const state = isEndpoint
    ? t(info.source === "stored" ? "modelAccess.endpointConnected" : "modelAccess.endpointNoKey")
    : t(`modelAccess.source.${info.source ?? "none"}`);
  const toggle = () => onToggle(!open);

  return (
    <li ref={card} className="scroll-mt-7 rounded-card border border-stone bg-surface">
      <div className="flex items-center gap-3 px-4 py-3">
        <ModelBrandIcon brand={info.id} size={22} />
        <button
          type="button"
          aria-expanded={open}
          onClick={toggle}
          className="focus-ring min-w-0 flex-1 cursor-pointer rounded-[3px] text-left"
        >
          <span className="block truncate text-[13px] font-medium">{name}</span>
          <span className="block text-[12px] wrap-anywhere text-hint">
            {[state, count, baseUrl].filter(Boolean).join(" · ")}
          </span>
        </button>
        {!isKeyAsked && <KeyActions info={info} onAsk={() => setIsKeyAsked(true)} />}
        <Button
          variant="icon-ghost"
          size="icon-xs"
          aria-expanded={open}
          aria-label={t(open ? "modelAccess.collapse" : "modelAccess.expand")}
          onClick={toggle}
        >
          <ChevronRight
            size={14}
            aria-hidden
            className={classes(
              "transition-transform motion-reduce:transition-none",
              open && "rotate-90",
            )}
          />
        </Button>
      </div>
      {isKeyAsked && (
        <div className="px-4 pb-3">
          <KeyForm
            name={name}
            optional={isEndpoint}
            needsKeychain={info.id !== RELAY_ID}
            save={(key) => saveKey(info, key)}
            onSaved={() => onToggle(true)}
            onClose={() => setIsKeyAsked(false)}
          />
        </div>
      )}
      {open && (
        <div className="border-t border-stone">
          <RovingList
            role="radiogroup"
            aria-label={name}
            className="max-h-75 overflow-y-auto p-1.5 empty:hidden"
          >
            {models.map((model) => (
              <ModelRow
                key={model.id}
                model={model}
                on={model.id === defaultModel}
                onClick={() => onPick({ id: model.id, thinkingOptionId: null })}
              />
            ))}
          </RovingList>
          {endpoint ? (
            <EndpointModels endpoint={endpoint} />
          ) : (
            !models.length && (
              <p className="px-4 py-3 text-[12.5px] text-hint">{t("modelAccess.noModels")}</p>
            )
          )}
        </div>
      )}
    </li>
  );
}

interface KeyActionsProps {
  info: ProviderInfo;
  /** The user wants to enter a key. */
  onAsk: () => void;
}

/** What can be done with a vendor's key. */
function KeyActions({ info, onAsk }: KeyActionsProps) {
  const { t } = useTranslation(["model", "common"]);
  const { name, envKey } = info;
  const isEndpoint = info.kind === "custom";
  const { mutate: remove, isPending } = useChange(() =>
    isEndpoint ? removeEndpoint(info) : deleteKey(info),
  );

  async function askToRemove(): Promise<void> {
    const question = isEndpoint
      ? {
          title: t("modelAccess.removeEndpointTitle", { name }),
          description: t("modelAccess.removeEndpointDesc"),
        }
      : {
          title: t("modelAccess.deleteKeyTitle", { name }),
          description: envKey
            ? t("modelAccess.deleteKeyDescEnv", { envKey })
            : t("modelAccess.deleteKeyDesc"),
        };
    if (await confirm(question)) remove();
  }

  if (!isEndpoint && info.source !== "stored") {
    return (
      <Button
        variant="text-accent"
        size="inline"
        className="text-accent text-[12px]"
        onClick={onAsk}
      >
        {t("modelAccess.enterKey")}
      </Button>
    );
  }
  return (
    <div className="flex gap-3 text-[12px]">
      <Button variant="text-accent" size="inline" className="text-[12px]" onClick={onAsk}>
        {t(isEndpoint ? "modelAccess.changeKey" : "modelAccess.replace")}
      </Button>
      <Button
        variant="text-danger"
        size="inline"
        className="text-[12px]"
        disabled={isPending}
        onClick={() => void askToRemove()}
      >
        {isEndpoint ? t("modelAccess.removeEndpoint") : t("common:delete")}
      </Button>
    </div>
  );
}
