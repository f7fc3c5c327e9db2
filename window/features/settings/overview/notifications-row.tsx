/*
 * Draws two switches, inApp and system, over one cached set of preferences. The same bridge call
 * reads the set when given nothing and changes it when given a part; the answer to a change goes
 * straight into the cache under the shared key, so the switches follow without another read.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import type { NotificationPreferences } from "#api";
import { queryClient, queryKeys } from "#window/lib";
import { Button, Switch, useChange } from "#window/ui";
import { SettingRow } from "./setting-row.tsx";

const queryKey = queryKeys.notificationPreferences();

/** Whether news pops up in the window, and whether the operating system tells it in the background. */
export function NotificationsRow() {
  const { t } = useTranslation("main", { keyPrefix: "notifications" });
  const { data, isError, refetch } = useQuery({
    queryKey,
    queryFn: () => window.kestrilon.notifications.preferences(),
  });
  const { mutate: save, isPending } = useChange(
    async (change: Partial<NotificationPreferences>) => {
      // A switch moves only once the answer is here, so a failed change leaves it where it was.
      queryClient.setQueryData(queryKey, await window.kestrilon.notifications.preferences(change));
    },
  );

  // Until the preferences are known both switches stand on but disabled. A press sends just its
  // own field, such as { system: false }, and both are locked while it is saved.
  return (
    <SettingRow label={t("title")} help={`${t("settingsHint")} ${t("systemHint")}`}>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2 text-[12px] text-hint">
        {(["inApp", "system"] as const).map((name) => (
          <label key={name} className="flex cursor-pointer items-center gap-2">
            {t(`${name}Toggle`)}
            <Switch
              size="sm"
              checked={data?.[name] ?? true}
              disabled={!data || isPending}
              onCheckedChange={(isOn) => save({ [name]: isOn })}
            />
          </label>
        ))}
        {isError && (
          <Button variant="text-accent" size="inline" onClick={() => void refetch()}>
            {t("retry")}
          </Button>
        )}
      </div>
    </SettingRow>
  );
}
