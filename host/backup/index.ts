export { BackupController, isPaused, type BackupHost, type Maintenance } from "./controller.ts";
export { backupCodeOf, BackupError } from "./error.ts";
