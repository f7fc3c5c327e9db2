import { messageOf } from "#text";
import { repeatReminder, type RepeatGuard } from "../runtime/repeat-guard.ts";
import type { ToolOutcome, ToolRuntime } from "../runtime/tool-runtime.ts";
import type { Run } from "./run-loop.ts";
import type { LoggedCall, TurnLog } from "./turn-log.ts";

const MAX_PARALLEL_CALLS = 4;

interface DispatchContext {
  run: Run;
  tools: Pick<ToolRuntime, "execute" | "concurrency">;
  log: TurnLog;
  guard: RepeatGuard;
}

/**
 * Runs the calls of a reply. Neighbours that may run beside each other do; every other call runs alone.
 * The results are recorded in the order of the calls, whichever comes first.
 */
export async function dispatch(
  calls: readonly LoggedCall[],
  context: DispatchContext,
): Promise<void> {
  const { run, tools, log, guard } = context;
  const { signal } = run;
  const outcomes: ToolOutcome[] = [];
  const reminders: string[] = [];
  let recorded = 0;

  const runCall = async (index: number) => {
    outcomes[index] = await execute(calls[index]!, context);
    if (signal.aborted) return;
    for (let outcome = outcomes[recorded]; outcome; outcome = outcomes[++recorded]) {
      const logged = calls[recorded]!;
      log.settle(logged, outcome, outcome.isError ? "failed" : "succeeded");
      const { name, arguments: args } = logged.call;
      const count = guard.observe(name, args);
      if (count) reminders.push(repeatReminder(name, count, args));
    }
  };

  const isParallel = (index: number) => {
    const logged = calls[index];
    return logged !== undefined && tools.concurrency(logged.call.name) === "parallel";
  };
  for (let next = 0; next < calls.length && !signal.aborted;) {
    let end = next + 1;
    if (isParallel(next)) while (isParallel(end)) end++;
    const worker = async () => {
      while (next < end && !signal.aborted) await runCall(next++);
    };
    await Promise.all(Array.from({ length: Math.min(MAX_PARALLEL_CALLS, end - next) }, worker));
  }
  if (!signal.aborted) for (const text of reminders) log.remind("repeat-tool-call", text);
}

async function execute(
  logged: LoggedCall,
  { run, tools, log }: DispatchContext,
): Promise<ToolOutcome> {
  const { callId, call } = logged;
  const { name, arguments: args, argumentsError } = call;
  try {
    return await tools.execute(
      { callId, name, args, argumentsError },
      { ...run, started: (start) => log.started(logged, start) },
    );
  } catch (error) {
    return { output: `工具执行异常:${messageOf(error)}`, isError: true };
  }
}
