import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { routes } from "#api";
import { api, intlLocale, queryKeys } from "#window/lib";

const COLOURS = [
  ["memory", "text-accent"],
  ["knowledge", "text-dim-1-ink"],
  ["cognition", "text-dim-3-ink"],
] as const;

export function MemoryCounts() {
  const { t } = useTranslation("settings");
  const { data: counts } = useQuery({
    queryKey: queryKeys.memoryCounts(),
    queryFn: ({ signal }) => api(routes.export.counts, { signal }),
    staleTime: 0,
  });
  return (
    <dl className="flex pb-6">
      {COLOURS.map(([scope, colour]) => (
        <div key={scope} className="flex flex-1 flex-col-reverse items-center gap-0.5">
          <dt className="text-[11.5px] text-hint">{t(`overview.${scope}`)}</dt>
          <dd className={`font-mono text-[18px] font-bold ${colour}`}>
            {(counts?.[scope] ?? 0).toLocaleString(intlLocale())}
          </dd>
        </div>
      ))}
    </dl>
  );
}
