/** The part of the panel that scrolls. */
export const LIST_AREA = "min-h-0 flex-1 overflow-y-auto px-2 pb-2";
