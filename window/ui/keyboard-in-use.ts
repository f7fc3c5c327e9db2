let isInUse = false;
addEventListener("keydown", () => (isInUse = true), true);
addEventListener("pointerdown", () => (isInUse = false), true);

/** Whether the user's last action was a key, not a press of the pointer. */
export const isKeyboardInUse = () => isInUse;
