export { ContextMeter } from "./chips/context-meter.tsx";
export { CwdChip } from "./chips/cwd-chip.tsx";
export { ModeChip } from "./chips/mode-chip.tsx";
export { ModelChip } from "./chips/model-chip.tsx";
export { SkillChip } from "./chips/skill-chip.tsx";
export { Composer } from "./composer.tsx";
export { appendToDraft, fieldWanted, keepDraft, sendOff } from "./draft.ts";
export { AttachmentTray } from "./tray/attachment-tray.tsx";
export { DropZone } from "./tray/drop-zone.tsx";
