import { implement } from "../implementation.ts";

/** The window reads the call itself; the agent only learns that it was heard. */
export const reportOutputImpl = implement("report_output", ({ path }) => ({
  recorded: true,
  path,
}));
