import { Minus, Plus, RotateCw, Waypoints, type LucideIcon } from "lucide-react";
import type { ComponentProps } from "react";
import { useTranslation } from "react-i18next";
import { classes, GlassIconButton } from "#window/ui";

interface ControlProps extends ComponentProps<typeof GlassIconButton> {
  icon: LucideIcon;
  label: string;
  onPress: () => void;
}

/** Two controls share a border: the second lies one pixel higher. */
function Control({ icon: Icon, label, onPress, className, ...props }: ControlProps) {
  return (
    <GlassIconButton
      size="control"
      title={label}
      aria-label={label}
      className={classes("@min-[680px]:not-first:-mt-px", className)}
      onClick={() => onPress()}
      {...props}
    >
      <Icon size={14} strokeWidth={1.8} aria-hidden />
    </GlassIconButton>
  );
}

interface GraphControlsProps {
  /** A zoom step shows or hides one level of the hierarchy. */
  levels?: boolean;
  onZoomIn: () => void;
  onZoomOut: () => void;
  onReset: () => void;
  /** Has the model organise the graph. Without it there is no such button. */
  onLink?: () => void;
  linking?: boolean;
}

/** The buttons at a stage's lower right. Where the composer would cover them, they form a row above it. */
export function GraphControls({
  levels,
  onZoomIn,
  onZoomOut,
  onReset,
  onLink,
  linking,
}: GraphControlsProps) {
  const { t } = useTranslation("graph", { keyPrefix: "graph" });
  return (
    <div className="absolute right-9 bottom-11 z-10 flex flex-col gap-2 @max-[680px]:bottom-[calc(var(--composer-h,118px)+42px)] @max-[680px]:flex-row">
      <div className="flex [flex-direction:inherit]">
        <Control icon={Plus} label={t(levels ? "zoomInLevel" : "zoomIn")} onPress={onZoomIn} />
        <Control icon={Minus} label={t(levels ? "zoomOutLevel" : "zoomOut")} onPress={onZoomOut} />
      </div>
      <div className="flex [flex-direction:inherit]">
        <Control icon={RotateCw} label={t("refresh")} onPress={onReset} />
        {onLink && (
          <Control
            icon={Waypoints}
            label={t(linking ? "linking" : "link")}
            onPress={onLink}
            disabled={linking}
            tone={linking ? "accent" : "ink"}
            className={classes(linking && "disabled:opacity-100 motion-safe:animate-breathe")}
          />
        )}
      </div>
    </div>
  );
}
