export { BackendError, createBackendClient, type BackendClient } from "./client.ts";
export { createBackendTranscriber } from "./transcriber.ts";
