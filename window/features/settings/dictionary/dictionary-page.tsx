import { Search } from "lucide-react";
import { useDeferredValue, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { ConfirmedDictionary, usePendingDictionaryTotal } from "#window/dictionary";
import { queryClient, queryKeys } from "#window/lib";
import { Input, useSearchText } from "#window/ui";
import { PendingWords } from "./pending-words.tsx";

/** The whole dictionary: the words that wait, and those that are answered. */
export function DictionaryPage() {
  const { t } = useTranslation("settings");
  const [text, field] = useSearchText();
  const search = useDeferredValue(text).trim();
  useEffect(() => {
    for (const queryKey of [queryKeys.dictionaryPending(), queryKeys.dictionaryConfirmed()])
      void queryClient.invalidateQueries({ queryKey }, { cancelRefetch: false });
  }, []);

  return (
    <div className="space-y-6">
      <label className="relative block">
        <Search
          size={13}
          aria-hidden
          className="absolute top-1/2 left-2.5 -translate-y-1/2 text-hint"
        />
        <Input
          variant="soft"
          className="pl-7.5"
          aria-label={t("dictionaryPage.search")}
          placeholder={t("dictionaryPage.search")}
          {...field}
        />
      </label>
      <PendingWords search={search} />
      <ConfirmedDictionary query={search} />
    </div>
  );
}

export function PendingWordsBadge() {
  const { t } = useTranslation("settings");
  const { data: count = 0 } = usePendingDictionaryTotal();
  if (count === 0) return null;
  return (
    <span className="flex items-center gap-1.5 text-[11px] text-error">
      <span aria-hidden className="size-1.5 rounded-full bg-current motion-safe:animate-breathe" />
      {t("shell.pendingWords", { count })}
    </span>
  );
}
