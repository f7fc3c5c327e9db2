export { uploadExtensionOf, uploadRejectionOf } from "./upload-rejection.ts";
