import { ChevronRight } from "lucide-react";
import { useState, type ComponentProps, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { keepPlace } from "#window/canvas";
import { Button, classes, DismissIconButton, useEscape, type ButtonProps } from "#window/ui";

/** A card's height limit on the timeline: it ends above the composer. */
const MEMORY_CARD_MAX_H = "max-h-[calc(100%-var(--composer-h,118px)-146px)]";
/** A card's height limit where zoom buttons stand at the lower right: it also ends above those. */
const GRAPH_CARD_MAX_H =
  "max-h-[min(100%-294px,100%-var(--composer-h,118px)-146px)] @max-[680px]:max-h-[calc(100%-var(--composer-h,118px)-184px)]";

interface FloatingCardProps extends ComponentProps<"section"> {
  /** The card's accessible name. */
  label: string;
  onClose?: (() => void) | undefined;
  /** Whether the stage has zoom buttons, which the card must leave free. */
  aboveControls?: boolean;
  /** More of its content is on its way: the card waits for that a moment, and so rarely grows in sight. */
  isWaiting?: boolean;
  /** Actions that stay in sight below the scrolling content. */
  footer?: ReactNode;
}

/** The frame of every card at the upper right of a stage. Its content scrolls under the close button. */
export function FloatingCard(props: FloatingCardProps) {
  const {
    label,
    onClose,
    aboveControls = true,
    isWaiting,
    footer,
    className,
    children,
    ...section
  } = props;
  const { t } = useTranslation("common");
  useEscape(onClose);
  return (
    <section
      ref={keepPlace}
      tabIndex={-1}
      aria-label={label}
      className={classes(
        "absolute top-24 right-9 z-10 flex w-77 max-w-[calc(100%-48px)] flex-col overflow-hidden outline-none rounded-[14px] border border-stone-strong bg-raised text-[12px] shadow-raised motion-safe:animate-appear",
        aboveControls ? GRAPH_CARD_MAX_H : MEMORY_CARD_MAX_H,
        isWaiting && "motion-safe:[animation-delay:200ms]",
        className,
      )}
      {...section}
    >
      {/* The margin keeps the scroll bar out of the round corners. */}
      <div className="my-2 min-h-0 space-y-3 overflow-y-auto overscroll-contain px-4.5 py-2.5">
        {children}
      </div>
      {footer && (
        <footer className="mx-4.5 -mt-1.5 flex flex-wrap gap-x-4 gap-y-2 border-t border-stone pt-3 pb-4.5">
          {footer}
        </footer>
      )}
      {onClose && (
        <DismissIconButton
          label={t("close")}
          className="absolute top-3 right-3 bg-raised"
          onClick={() => onClose()}
        />
      )}
    </section>
  );
}

/** A small action in a card's running text. */
export function CardLink({ className, ...props }: ButtonProps) {
  return (
    <Button
      variant="link"
      size="inline"
      className={classes(
        "inline-block max-w-full shrink text-left text-[11px] font-normal whitespace-normal",
        className,
      )}
      {...props}
    />
  );
}

/** Closed at first. Its content is drawn only while it is open: it may be thousands of rows. */
export function Disclosure({ title, children }: { title: string; children: ReactNode }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div>
      <Button
        variant="text-ink"
        size="inline"
        className="gap-1 text-[11px]"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <ChevronRight size={12} aria-hidden className={classes(isOpen && "rotate-90")} />
        {title}
      </Button>
      {isOpen && <div className="mt-2 space-y-2">{children}</div>}
    </div>
  );
}
