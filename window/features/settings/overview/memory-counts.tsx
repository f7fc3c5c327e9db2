/*
 * Fetches the three counts and draws them side by side, with CountsFailure beneath when the fetch
 * fails. Its retry runs the same query again.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { routes } from "#api";
import { api, intlLocale, queryKeys } from "#window/lib";
import { CountsFailure } from "./counts-failure.tsx";

/**
 * Each first item is both a field of the counts and the end of a text key under overview, so the
 * two must keep the same names.
 */
const COLOURS = [
  ["memory", "text-accent"],
  ["knowledge", "text-dim-1-ink"],
  ["cognition", "text-dim-3-ink"],
] as const;

/** How much the memory holds. A count that is not known is a dash: a zero would say that all is lost. */
export function MemoryCounts() {
  const { t } = useTranslation("settings");
  const {
    data: counts,
    error,
    refetch,
  } = useQuery({
    queryKey: queryKeys.memoryCounts(),
    queryFn: ({ signal }) => api(routes.export.counts, { signal }),
    staleTime: 0,
  });
  // A known zero is drawn as "0", since only a missing answer falls through to the dash. After a
  // failed refetch the former counts stay, with the failure under them.
  return (
    <div className="space-y-3 pb-6">
      <dl className="flex">
        {COLOURS.map(([scope, colour]) => (
          <div key={scope} className="flex flex-1 flex-col-reverse items-center gap-0.5">
            <dt className="text-[11.5px] text-hint">{t(`overview.${scope}`)}</dt>
            <dd className={`font-mono text-[18px] font-bold ${colour}`}>
              {counts?.[scope].toLocaleString(intlLocale()) ?? "—"}
            </dd>
          </div>
        ))}
      </dl>
      {error && <CountsFailure error={error} onRetry={() => void refetch()} />}
    </div>
  );
}
