import type { Questions } from "#threads";
import { deletionImpact } from "./deletion-impact.ts";

/** Answered beside the host: hundreds of records support tens of thousands of memories. */
export const questions = { deletionImpact } satisfies Questions;
