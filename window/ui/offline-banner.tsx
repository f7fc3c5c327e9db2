import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useNetwork } from "#window/lib";
import { classes } from "./classes.ts";
import { Notice } from "./notice.tsx";

const RECOVERED_MS = 2500;

/** Says that the computer is offline, and for a moment that it is back. What it covers can be pressed. */
export function OfflineBanner() {
  const { t } = useTranslation("ui");
  const { online, recoveredAt } = useNetwork();
  // The return that has been announced long enough.
  const [announced, setAnnounced] = useState(recoveredAt);
  const isBack = online && recoveredAt !== announced;

  useEffect(() => {
    if (!isBack) return undefined;
    const timer = setTimeout(() => setAnnounced(recoveredAt), RECOVERED_MS);
    return () => clearTimeout(timer);
  }, [isBack, recoveredAt]);

  if (online && !isBack) return null;
  return (
    <Notice className="pointer-events-none absolute inset-x-4 top-13 z-56 mx-auto w-fit max-w-140">
      <span
        className={classes("size-2 shrink-0 rounded-full", online ? "bg-success" : "bg-warning")}
      />
      {t(online ? "network.recovered" : "network.offlineBanner")}
    </Notice>
  );
}
