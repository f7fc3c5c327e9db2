/*
 * Draws the kite above a title and a subtitle, which the caller passes in already translated.
 * `compact` swaps the picture's measures and the text classes together.
 */
import { StatePicture, type StateProps } from "./state-picture.tsx";

/**
 * The empty `picture` leaves StatePicture to its own defaults, while COMPACT passes a box of 190
 * by 190 and a scale.
 */
const FULL = {
  picture: {},
  title: "-mt-4 text-[18px]",
  subtitle: "mt-2 max-w-90 text-[14px] leading-[1.7]",
};
const COMPACT = {
  picture: { box: { width: 190, height: 190 }, scale: 0.3 },
  title: "-mt-2.5 text-[13.5px]",
  subtitle: "mt-1.5 max-w-55 text-[11.5px] leading-[1.6]",
};

interface KiteStateProps extends StateProps {
  title: string;
  subtitle: string;
  compact?: boolean;
}

/** The figure flies its kite where there is nothing to show yet. */
export function KiteState({ title, subtitle, compact, active }: KiteStateProps) {
  const size = compact ? COMPACT : FULL;
  return (
    <div className="flex flex-col items-center text-center">
      <StatePicture scene="kite" active={active} {...size.picture} />
      <h2 className={`font-semibold ${size.title}`}>{title}</h2>
      <p className={`text-balance text-hint ${size.subtitle}`}>{subtitle}</p>
    </div>
  );
}
