import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { CompatibleModelDef, CustomEndpoint } from "#harness";
import { formatTokens } from "#window/lib";
import { Button, classes, confirm, RovingList, useChange } from "#window/ui";
import { registerListed, removeModel } from "./endpoint-changes.ts";
import { EMPTY_MODEL, RegisterForm } from "./register-form.tsx";

/** The models that the user registered for an endpoint: it is used through these alone. */
export function EndpointModels({ endpoint }: { endpoint: CustomEndpoint }) {
  const { t } = useTranslation("model");
  const [isFormOpen, setIsFormOpen] = useState(false);
  const [draft, setDraft] = useState(EMPTY_MODEL);
  const { mutate: fetchList, isPending: isFetching } = useChange(registerListed);
  const { models } = endpoint;

  return (
    <div className={classes("space-y-2 px-4 py-3", models.length > 0 && "border-t border-stone")}>
      {models.length > 0 && (
        <RovingList role="list" className="-mx-1 max-h-50 overflow-y-auto px-1">
          {models.map((model) => (
            <RegisteredModel key={model.id} model={model} endpointId={endpoint.id} />
          ))}
        </RovingList>
      )}
      {isFormOpen ? (
        <RegisterForm
          endpoint={endpoint}
          draft={draft}
          onDraft={setDraft}
          onClose={() => setIsFormOpen(false)}
        />
      ) : (
        <div className="flex gap-2">
          <Button variant="pill" size="pill-sm" onClick={() => setIsFormOpen(true)}>
            {t("modelAccess.registerModel")}
          </Button>
          <Button
            variant="pill"
            size="pill-sm"
            disabled={isFetching}
            onClick={() => fetchList(endpoint)}
          >
            {t(isFetching ? "modelAccess.fetching" : "modelAccess.fetchList")}
          </Button>
        </div>
      )}
    </div>
  );
}

function RegisteredModel({ model, endpointId }: { model: CompatibleModelDef; endpointId: string }) {
  const { t } = useTranslation(["model", "common"]);
  const { mutate: remove, isPending } = useChange(() => removeModel(endpointId, model));
  const { id, name, contextWindow, maxTokens, reasoning } = model;
  const output = t("modelAccess.output", { size: formatTokens(maxTokens) });

  async function askToRemove(): Promise<void> {
    const isWanted = await confirm({
      title: t("modelAccess.removeModelTitle", { name }),
      description: t("modelAccess.removeModelDesc"),
      confirmText: t("modelAccess.remove"),
    });
    if (isWanted) remove();
  }

  return (
    <div role="listitem" className="flex items-center gap-3 py-1 text-[11.5px] text-hint">
      <span className="min-w-0 flex-1 truncate font-mono">
        {[id, formatTokens(contextWindow), output].join(" · ")}
        {reasoning && t("modelAccess.reasoning")}
      </span>
      <Button
        variant="text-danger"
        size="inline"
        className="text-[11.5px]"
        aria-busy={isPending}
        onClick={() => void askToRemove()}
      >
        {t("common:delete")}
      </Button>
    </div>
  );
}
