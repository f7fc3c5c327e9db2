// Inline, so that it never blinks when another element shows it.
import sign from "./icon.svg?inline";

/** How the frame looks that every screen hangs in: the left column with the program's sign and name. */
export const frame = {
  window: "flex h-full",
  column: "flex w-79 shrink-0 flex-col gap-5 border-r border-stone bg-surface px-3 pt-5",
  brand: "flex h-6 items-center gap-2 px-2.5",
  sign: "size-5.5 shrink-0",
  name: "text-[15px] font-semibold",
};
export { sign };

/** Draws the bare frame, which stands while the screens are still loading. */
export function drawFrame(mount: HTMLElement): void {
  mount.innerHTML = `<div class="${frame.window}"><aside class="${frame.column}">
    <header class="${frame.brand}"><img src="${sign}" alt="" class="${frame.sign}"><h1 class="${frame.name}">Kestrilon</h1></header>
  </aside></div>`;
}
