export { DiffViewer } from "./diff-viewer.tsx";
export { fileErrorText } from "./file-data.ts";
export { FileViewer } from "./file-viewer.tsx";
export { ImageViewer } from "./image-viewer.tsx";
export { ModeToggle, Note, Placeholder, ViewerStatus } from "./parts.tsx";
export {
  attachmentsOf,
  useFileTarget,
  type ChatFiles,
  type ResolvedTarget,
  type SessionAttachment,
} from "./target.ts";
