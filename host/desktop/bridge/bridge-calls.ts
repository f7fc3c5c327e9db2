import { bridge, type BridgeAnswers } from "#api";
import { diskFullText } from "#disk";
import { isAppUrl, type AppPages, type BridgeSender, log } from "#platform";

type Operation = (...args: unknown[]) => unknown;

/** Finds the operation of each channel, group by group. */
function operations(members: object, answers: object): [string, Operation][] {
  return Object.entries(members).flatMap(([name, member]: [string, object]) => {
    const answer = (answers as Record<string, Operation | object>)[name];
    if (typeof answer === "function")
      return [[(member as { channel: string }).channel, answer as Operation]];
    return answer ? operations(member, answer) : [];
  });
}

/** Only the program's own page, not a frame inside it, may call the host. */
function trustedSender(sender: BridgeSender | null, pages: AppPages): boolean {
  return sender !== null && sender.isTop && isAppUrl(sender.address, pages);
}

/** Fails with the sentence for the user where the disk is full. */
async function answerOrExplain(operation: Operation, args: unknown[]): Promise<unknown> {
  try {
    return await operation(...args);
  } catch (error) {
    const diskFull = diskFullText(error);
    throw diskFull ? new Error(diskFull, { cause: error }) : error;
  }
}

/** Answers the calls of the window, and refuses everyone else's. */
export function answerCalls(answers: BridgeAnswers, pages: AppPages, inMaintenance = () => false) {
  const known = new Map(operations(bridge, answers));
  return async (
    channel: string,
    args: unknown[],
    sender: BridgeSender | null,
  ): Promise<unknown> => {
    if (!trustedSender(sender, pages)) {
      log(`拒绝来自 ${sender?.address.slice(0, 200) ?? "未知框架"} 的 ${channel}`);
      throw new Error("forbidden");
    }
    if (inMaintenance() && channel !== bridge.backup.state.channel) throw new Error("backup_busy");
    const operation = known.get(channel);
    if (!operation) throw new Error(`Unknown operation: ${channel}`);
    return answerOrExplain(operation, args);
  };
}
