import { useTranslation } from "react-i18next";
import { ErrorState } from "./error-state.tsx";
import { Skeleton } from "./waiting.tsx";

export function ListEmpty({ title, subtitle }: { title: string; subtitle?: string }) {
  return (
    <div className="px-4 py-10 text-center">
      <p className={subtitle ? "text-[12.5px] font-semibold" : "text-[12px] text-hint"}>{title}</p>
      {subtitle && <p className="mt-1 text-[11.5px] text-balance text-hint">{subtitle}</p>}
    </div>
  );
}

/** Holds the place of chats ("thread") or records ("source"), with bars as uneven as titles are. */
export function ListSkeleton({
  rows = 6,
  variant = "thread",
}: {
  rows?: number;
  variant?: "thread" | "source";
}) {
  const { t } = useTranslation("common");
  return (
    <div role="status" aria-busy aria-label={t("loading")}>
      {Array.from({ length: rows }, (_, row) =>
        variant === "thread" ? (
          <div key={row} className="flex h-12.5 flex-col justify-center gap-2 px-2.5">
            <Skeleton className="h-2.5" style={{ width: `${52 + ((row * 37) % 38)}%` }} />
            <Skeleton className="h-2 w-22" />
          </div>
        ) : (
          <div key={row} className="flex h-8.5 items-center gap-2.5 px-2.5">
            <Skeleton className="size-1.5 rounded-full" />
            <Skeleton className="h-2.5" style={{ width: `${48 + ((row * 37) % 34)}%` }} />
            <Skeleton className="ml-auto h-2 w-7.5" />
          </div>
        ),
      )}
    </div>
  );
}

export function ListError({ error, onRetry }: { error: unknown; onRetry: () => unknown }) {
  return <ErrorState className="px-2.5 py-4" variant="inline" error={error} onRetry={onRetry} />;
}
