export {
  bridge,
  type Bridge,
  type BridgeAnswers,
  type BridgePush,
  type BridgeRequest,
  type DesktopState,
  type Profile,
  type ProfileList,
  type ServerInfo,
} from "./bridge.ts";
export { CleanEngine } from "./clean-engine.ts";
export { PlovikImportReceipt, PlovikMeetingPackage, PlovikReport } from "./plovik.ts";
export { uploadExtensionOf, uploadRejectionOf } from "./upload-rejection.ts";
