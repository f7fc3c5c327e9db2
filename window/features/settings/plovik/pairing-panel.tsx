import { correction, generate, type Bitmap2D } from "lean-qr";
import { useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { PlovikPairing } from "#api";
import { formatClock } from "#window/lib";
import { Failure, Hint } from "../page-parts.tsx";

/** A timer that is set for longer fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** The code for the phone, for as long as it holds. */
export function PairingPanel({ pairing: { qrPayload, expiresAt } }: { pairing: PlovikPairing }) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  const [hasExpired, setExpired] = useState(false);
  useEffect(() => {
    const left = Math.min(Date.parse(expiresAt) - Date.now(), LONGEST_TIMER_MS);
    const timer = setTimeout(() => setExpired(true), left);
    return () => clearTimeout(timer);
  }, [expiresAt]);
  const code = useMemo(() => encode(qrPayload), [qrPayload]);

  return (
    <div className="flex flex-col items-center gap-2 border-t border-stone p-5 text-center">
      {hasExpired ? (
        <Hint>{t("expired")}</Hint>
      ) : (
        <>
          {code ? (
            <canvas
              ref={(canvas) => draw(code, canvas)}
              role="img"
              aria-label={t("qrLabel")}
              className="mb-1 size-60 rounded-[6px] [image-rendering:pixelated]"
            />
          ) : (
            <Failure>{t("qrError")}</Failure>
          )}
          <p className="text-[13px]">{t("scan")}</p>
          <Hint>{t("expires", { time: formatClock(expiresAt) })}</Hint>
        </>
      )}
    </div>
  );
}

/** Null for a text that no code can hold. */
function encode(payload: string): Bitmap2D | null {
  try {
    const level = correction.M;
    return generate(payload, { minCorrectionLevel: level, maxCorrectionLevel: level });
  } catch {
    return null;
  }
}

/** Dark on white in every theme: not every camera reads a code the other way round. */
function draw(code: Bitmap2D, canvas: HTMLCanvasElement | null): void {
  if (canvas) code.toCanvas(canvas, { on: [0, 0, 0], off: [255, 255, 255], pad: 4 });
}
