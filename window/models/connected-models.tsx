import { useTranslation } from "react-i18next";
import {
  refreshModelCatalog,
  useAgentModels,
  useAgents,
  useEffectiveDefaultModel,
  useModelPrefs,
  useProviders,
} from "#window/lib";
import { Button, ReadFailure, Section, toastError } from "#window/ui";
import { DefaultModelCard } from "./default-model-card.tsx";
import { saveDefaultModel, type ModelChoice } from "./model-changes.ts";
import { providerOf, RELAY_ID } from "./model-ids.ts";
import { ProviderCard } from "./provider-card.tsx";
import { ProviderListNotice } from "./provider-list-notice.tsx";
import { SecureStorageNotice } from "./secure-storage-notice.tsx";
import { useDefaultCandidates } from "./use-default-candidates.ts";

interface ConnectedModelsProps {
  /** The cards that the user opened or closed, by vendor. */
  expanded: Record<string, boolean>;
  onExpand: (id: string, isOpen: boolean) => void;
  /** The vendor that was added a moment ago. */
  added: string | null;
  /** The user wants to connect another vendor. */
  onAdd: () => void;
}

/** Every pick counts, also one made while the last is still being saved. */
const pick = (choice: ModelChoice) => void saveDefaultModel(choice).catch(toastError);

/** The default model, and the vendors that can be used. */
export function ConnectedModels({ expanded, onExpand, added, onAdd }: ConnectedModelsProps) {
  const { t } = useTranslation("model");
  const { data: providers, error } = useProviders();
  const prefsQuery = useModelPrefs();
  const prefs = prefsQuery.data?.prefs;
  const own = useAgentModels("kestrilon");
  const { isFetching: isDetecting } = useAgents();
  const candidates = useDefaultCandidates();
  const unread = [own, prefsQuery].find(({ isLoadingError }) => isLoadingError);

  const defaultModel = useEffectiveDefaultModel().data?.id ?? null;
  // The relay is not among the vendors to add: its card always stands here, to take the access key.
  const connected = providers?.filter(({ id, configured }) => configured || id === RELAY_ID) ?? [];

  return (
    <div className="space-y-7">
      <SecureStorageNotice />
      <Section title={t("modelAccess.defaultModel")} help={t("modelAccess.defaultModelHelp")}>
        {unread ? (
          <ReadFailure error={unread.error} />
        ) : (
          <DefaultModelCard
            {...candidates}
            current={defaultModel}
            thinkingOptionId={prefs?.defaultThinkingOptionId ?? null}
            stale={own.data?.defaultModelStale ?? false}
            onPick={pick}
          />
        )}
      </Section>
      <Section
        title={t("modelAccess.connected")}
        count={providers?.filter(({ configured }) => configured).length}
        help={t("modelAccess.connectedHelp")}
        action={
          <Button
            variant="text-accent"
            size="inline"
            className="text-[12px]"
            disabled={isDetecting}
            onClick={() => void refreshModelCatalog({ codingAgents: true })}
          >
            {t(isDetecting ? "agentSettings.detecting" : "agentSettings.redetect")}
          </Button>
        }
      >
        {!providers || error ? (
          <ProviderListNotice />
        ) : (
          <>
            <ul className="space-y-2 empty:hidden">
              {connected.map((info) => (
                <ProviderCard
                  key={info.id}
                  info={info}
                  endpoint={prefs?.endpoints.find(({ id }) => id === info.id)}
                  models={own.data?.models.filter(({ id }) => providerOf(id) === info.id) ?? []}
                  defaultModel={defaultModel}
                  open={expanded[info.id] ?? providerOf(defaultModel) === info.id}
                  isNew={info.id === added}
                  onToggle={(isOpen) => onExpand(info.id, isOpen)}
                  onPick={pick}
                />
              ))}
            </ul>
            <Button
              variant="ghost"
              fullWidth
              className="h-10 border-dashed font-normal text-hint"
              onClick={onAdd}
            >
              {t("modelAccess.addProvider")}
            </Button>
          </>
        )}
      </Section>
    </div>
  );
}
