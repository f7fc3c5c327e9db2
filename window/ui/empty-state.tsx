import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { classes } from "./classes.ts";
import { Mascot, type MascotScene } from "./mascot/mascot.tsx";

interface EmptyStateProps {
  /** Takes the mascot's place; null leaves the place empty. */
  icon?: ReactNode;
  mascot?: MascotScene;
  title: ReactNode;
  description?: ReactNode;
  action?: ReactNode;
  className?: string;
}

/** Says that there is nothing here yet, and what to do about it. */
export function EmptyState({
  icon,
  mascot = "empty",
  title,
  description,
  action,
  className,
}: EmptyStateProps) {
  const { t } = useTranslation("ui");
  return (
    <div className={classes("flex flex-col items-center gap-2 py-12 text-center", className)}>
      {icon === undefined ? (
        <Mascot
          size={64}
          variant={mascot}
          title={typeof title === "string" ? title : t("emptyState.empty")}
        />
      ) : (
        icon && <span className="text-stone-strong [&_svg]:size-6">{icon}</span>
      )}
      <p className="text-[13px]">{title}</p>
      {description && <p className="max-w-80 text-[12px] text-hint">{description}</p>}
      {action}
    </div>
  );
}
