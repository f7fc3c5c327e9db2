export { ContextMeter } from "./chips/context-meter.tsx";
export { CwdChip } from "./chips/cwd-chip.tsx";
export { ModeChip } from "./chips/mode-chip.tsx";
export { ModelChip } from "./chips/model-chip.tsx";
export { SkillChip } from "./chips/skill-chip.tsx";
export { Composer, type ComposerProps } from "./composer.tsx";
export { appendToDraft } from "./draft.ts";
export { AttachmentTray } from "./tray/attachment-tray.tsx";
export { DropZone } from "./tray/drop-zone.tsx";
