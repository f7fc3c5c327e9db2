import { useTranslation } from "react-i18next";
import { DENY_MESSAGE } from "#window/chats";
import { Button } from "#window/ui";
import { usePresses, type FormProps } from "./use-presses.ts";

/** Asks whether a plan is to be carried out; the plan itself stands in the chat. */
export function PlanForm({ item: { request }, onDecide }: FormProps) {
  const { t } = useTranslation("model");
  const { isReady, decide } = usePresses(request.id, onDecide);
  return (
    <>
      <p className="text-[13px] leading-5 text-paper">{t("approval.planHint")}</p>
      <fieldset disabled={!isReady} className="flex flex-wrap gap-2">
        <Button
          variant="pill-primary"
          size="pill-wide"
          onClick={() =>
            decide({ behavior: "allow", scope: "once", selectedActionId: "implement" })
          }
        >
          {t("approval.implement")}
        </Button>
        <Button
          variant="pill-danger"
          size="pill-wide"
          onClick={() => decide({ behavior: "deny", scope: "once", message: DENY_MESSAGE.plan })}
        >
          {t("approval.deny")}
        </Button>
      </fieldset>
    </>
  );
}
