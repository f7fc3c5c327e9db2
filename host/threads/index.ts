export { startWorker, WorkerChannel, type WorkerAnswer } from "./worker-channel.ts";
