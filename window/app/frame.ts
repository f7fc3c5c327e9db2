/** How the sidebar's panel looks, which the frame shows before anything else. */
export const frame = {
  panel:
    "absolute inset-y-3 left-4 z-40 flex w-75 flex-col overflow-hidden rounded-[16px] border border-stone bg-surface",
};

/** Draws the bare frame, which stands while the screens are still loading. */
export function drawFrame(mount: HTMLElement): void {
  mount.innerHTML = `<aside class="${frame.panel} max-[800px]:hidden"></aside>
    <p class="absolute inset-x-0 top-4 pl-7.5 min-[800px]:ml-79 text-center leading-5.5 font-semibold tracking-[0.04em]">Kestrilon</p>`;
}

/** Shows one sentence in place of everything, while there are no screens to show it. */
export function drawNotice(mount: HTMLElement, sentence: string): void {
  mount.innerHTML = `<p role="status" class="absolute inset-0 grid place-items-center p-8 text-center text-hint"></p>`;
  mount.firstElementChild!.textContent = sentence;
}
