/** Lets what scrolls below the composer fade away. It lies at the bottom of its positioned parent. */
export function ComposerFade() {
  return (
    <div
      aria-hidden
      className="pointer-events-none absolute inset-x-0 bottom-0 h-[calc(var(--composer-h,96px)+58px)] bg-linear-to-t from-background from-60% to-transparent"
    />
  );
}
