import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useNetwork } from "#window/lib";
import { classes } from "./classes.ts";
import { Notice } from "./notice.tsx";

const RECOVERED_MS = 2500;

/**
 * Says that the computer is offline, and for a moment that it is back. It may stay for hours, so it
 * takes a row of its own and covers nothing.
 */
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
    <Notice className="mx-4 mt-3 self-center shadow-none">
      <span
        className={classes("size-2 shrink-0 rounded-full", online ? "bg-success" : "bg-warning")}
      />
      {t(online ? "network.recovered" : "network.offlineBanner")}
    </Notice>
  );
}
