import type { MouseEvent } from "react";

/** For `onMouseDown` of a control beside the composer: after the press the user goes on writing. */
export const keepFocus = (event: MouseEvent) => event.preventDefault();
