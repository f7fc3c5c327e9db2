/*
 * Supplies the moving parts that the pages of the guide are built from. View slides a whole page
 * in or out, and Rise lets single blocks appear one after another within it. Title, Lead and
 * StepHead put fixed text styles on top of Rise, so a page sets its rhythm only through the order
 * numbers.
 */
import { motion, useIsPresent, type Variants } from "motion/react";
import type { ReactNode } from "react";
import { classes } from "#window/ui";
import { stepLabel, type Step } from "./flow.ts";

export const EASE = [0.2, 0.7, 0.2, 1] as const;
/** In seconds. */
const DUR = { base: 0.32, slow: 0.56 };

/**
 * The direction arrives through "custom". Forward (1), a page comes in from x 32 and the old one
 * leaves to -32; backward (-1), both signs flip.
 */
const viewVariants: Variants = {
  entering: (direction: number) => ({ opacity: 0, x: 32 * direction }),
  shown: { opacity: 1, x: 0, transition: { duration: DUR.slow, ease: EASE } },
  leaving: (direction: number) => ({
    opacity: 0,
    x: -32 * direction,
    transition: { duration: DUR.base, ease: EASE },
  }),
};

/**
 * Defined outside the component so that the ref stays the same function. A new one on each render
 * would run again and pull the focus out of a field while the user types.
 */
const takeFocus = (page: HTMLElement | null) => page?.focus({ preventScroll: true });

/** One page, sliding in while the one before slides out. */
export function View({ direction, children }: { direction: number; children: ReactNode }) {
  // False while the page slides out. The old page is then inert, so it takes no clicks or focus
  // although it is still in view.
  const isPresent = useIsPresent();
  return (
    <motion.div
      ref={takeFocus}
      tabIndex={-1}
      inert={!isPresent}
      aria-hidden={!isPresent}
      custom={direction}
      variants={viewVariants}
      initial="entering"
      animate="shown"
      exit="leaving"
      className="absolute inset-0 flex overflow-y-auto px-10 py-2 outline-none"
    >
      <div className="m-auto w-full max-w-180">{children}</div>
    </motion.div>
  );
}

interface RiseProps {
  /** Its place among the blocks of a page, which rise one after another. */
  order: number;
  className?: string;
  children: ReactNode;
}

/**
 * Order 0 starts after 0.14 s and each further place adds 0.07 s, so order 2 starts after 0.28 s.
 */
export function Rise({ order, className, children }: RiseProps) {
  return (
    <motion.div
      className={className}
      initial={{ opacity: 0, y: 12 }}
      animate={{ opacity: 1, y: 0 }}
      transition={{ duration: DUR.slow, ease: EASE, delay: 0.14 + order * 0.07 }}
    >
      {children}
    </motion.div>
  );
}

export function Title({ order, className, children }: RiseProps) {
  return (
    <Rise order={order}>
      <h1
        className={classes("mt-3 text-[26px] leading-tight font-semibold text-balance", className)}
      >
        {children}
      </h1>
    </Rise>
  );
}

export function Lead({ order, children }: RiseProps) {
  return (
    <Rise order={order}>
      <p className="mt-3 text-[14px] leading-6 text-paper">{children}</p>
    </Rise>
  );
}

interface StepHeadProps {
  step: Exclude<Step, "welcome">;
  title: string;
  /** The lead. */
  children: ReactNode;
}

/** What every numbered page begins with. */
export function StepHead({ step, title, children }: StepHeadProps) {
  return (
    <header className="mb-7">
      <Rise order={0} className="font-mono text-[11px] tracking-[0.22em] text-accent">
        {stepLabel(step)}
      </Rise>
      <Title order={1}>{title}</Title>
      <Lead order={2}>{children}</Lead>
    </header>
  );
}
