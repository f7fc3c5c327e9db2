/** A `ref` for what appears at the end of a scrolling page, where it could stay out of sight. */
export function bringIntoView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: "nearest" });
}
