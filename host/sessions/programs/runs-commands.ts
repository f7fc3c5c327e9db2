/** What Git and coding agents run commands from, unasked, as soon as somebody works in the folder. */
const NAMES = /^\.(git|claude|codex|mcp\.json)$/iu;

/** Whether a file or folder of this name makes other programs run commands. Some disks of Macs ignore unseen characters. */
export const runsCommands = (name: string): boolean =>
  NAMES.test(name.replace(/\p{Default_Ignorable_Code_Point}/gu, ""));
