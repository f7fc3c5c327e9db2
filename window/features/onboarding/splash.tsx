import { motion } from "motion/react";
import { useTranslation } from "react-i18next";
import { ProductIcon } from "#window/ui";
import { EASE } from "./blocks.tsx";

export const SPLASH_MS = 2000;

export function Ready() {
  const { t } = useTranslation("onboarding");
  return (
    <p className="font-mono text-[12px] tracking-[0.22em] text-paper">{t("onboarding.ready")}</p>
  );
}

/** Covers the last page for a moment before the workspace opens. */
export function Splash() {
  return (
    <motion.div
      role="status"
      className="absolute inset-0 flex flex-col items-center justify-center gap-6 bg-background"
      initial={{ opacity: 0 }}
      animate={{ opacity: 1 }}
      exit={{ opacity: 0 }}
      transition={{ duration: 0.3, ease: EASE }}
    >
      <motion.div
        animate={{ scale: [0.82, 1, 1.04], opacity: [0, 1, 1] }}
        transition={{ duration: SPLASH_MS / 1000, times: [0, 0.22, 1], ease: "easeOut" }}
      >
        <ProductIcon size={64} />
      </motion.div>
      <motion.div
        initial={{ opacity: 0, y: 6 }}
        animate={{ opacity: 1, y: 0 }}
        transition={{ duration: 0.4, delay: 0.3, ease: EASE }}
      >
        <Ready />
      </motion.div>
    </motion.div>
  );
}
