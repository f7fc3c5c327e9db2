/** The size and stroke that the line icons of the settings share. */
export const settingsIconProps = { size: 15, strokeWidth: 1.6, "aria-hidden": true };
