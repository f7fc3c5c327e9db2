import { useTranslation } from "react-i18next";
import { Granularity } from "#vocabulary";
import { Button, KindDot } from "#window/ui";

export function ZoomChips({
  zoom,
  onChoose,
}: {
  zoom: Granularity;
  onChoose: (zoom: Granularity) => void;
}) {
  const { t } = useTranslation("memory", { keyPrefix: "memory.grans" });
  return (
    <div className="absolute top-17 left-9 flex gap-1.5">
      {Granularity.map((gran) => (
        <Button
          key={gran}
          variant="filter"
          size="filter"
          data-active={gran === zoom}
          aria-pressed={gran === zoom}
          onClick={() => onChoose(gran)}
        >
          {t(gran)}
        </Button>
      ))}
    </div>
  );
}

/** Stands above the legend; on a narrow stage, where the periods' captions need that room, under the chips. */
export function UndatedButton({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation("memory");
  return (
    <Button
      variant="filter"
      size="filter"
      className="absolute left-9 @max-[900px]:top-27 @min-[900px]:bottom-[calc(var(--composer-h,118px)+70px)]"
      onClick={onClick}
    >
      {t("memory.floatingList")}
    </Button>
  );
}

export function MemoryLegend() {
  const { t } = useTranslation("graph");
  return (
    <p className="pointer-events-none absolute bottom-[calc(var(--composer-h,118px)+42px)] left-9 flex items-center gap-2 text-[11px] text-hint">
      <KindDot kind="memory" size={8} />
      {t("graph.growth.memoryLegend")}
    </p>
  );
}
