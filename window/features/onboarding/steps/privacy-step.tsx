import { motion, useReducedMotion } from "motion/react";
import { useTranslation } from "react-i18next";
import { StepHead } from "../blocks.tsx";

const SECTIONS = ["storage", "control", "processing"] as const;
const DRAW_EASE = [0.25, 0.1, 0.25, 1] as const;
/** The seconds between the beginnings of two sections. */
const STAGGER = 0.7;

export function PrivacyStep() {
  const { t } = useTranslation("onboarding", { keyPrefix: "onboarding.privacy" });
  const isStill = useReducedMotion();

  return (
    <>
      <StepHead step="privacy" title={t("title")}>
        {t("lead")}
      </StepHead>
      <ul className="space-y-6">
        {SECTIONS.map((section, place) => {
          const timing = (delay: number, duration: number) => ({
            delay: delay + place * STAGGER,
            duration,
            ease: DRAW_EASE,
          });
          const drawn = (length: number, delay: number, duration: number) => ({
            strokeDasharray: length,
            initial: !isStill && { strokeDashoffset: length },
            animate: { strokeDashoffset: 0 },
            transition: timing(delay, duration),
          });
          return (
            <motion.li
              key={section}
              className="flex gap-4"
              initial={!isStill && { opacity: 0, y: 8 }}
              animate={{ opacity: 1, y: 0 }}
              transition={timing(0.35, 0.45)}
            >
              <svg
                viewBox="0 0 24 24"
                aria-hidden
                strokeWidth={1.6}
                strokeLinecap="round"
                strokeLinejoin="round"
                className="size-6 shrink-0 fill-none stroke-accent"
              >
                <motion.circle cx={12} cy={12} r={10} {...drawn(63, 0.45, 0.45)} />
                <motion.path d="M7.5 12.3l3.2 3.2 5.8-6.5" {...drawn(16, 0.85, 0.3)} />
              </svg>
              <div>
                <h2 className="text-[15px] leading-6 font-medium">{t(`${section}.title`)}</h2>
                <p className="mt-0.5 text-[13px] leading-5.5 text-hint">{t(`${section}.detail`)}</p>
              </div>
            </motion.li>
          );
        })}
      </ul>
    </>
  );
}
