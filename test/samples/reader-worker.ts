import { serveTasks } from "../../host/records/files/serve-tasks.ts";

// A file reader that misbehaves on request.
serveTasks(async function* (task: "pid" | "env" | "throw" | "die" | "spin" | "grow") {
  yield "begun";
  if (task === "env") return { ...process.env };
  if (task === "throw") throw new Error("unreadable");
  if (task === "die") process.exit(3);
  const kept: Buffer[] = [];
  // oxlint-disable-next-line no-unmodified-loop-condition -- it is meant never to end
  while (task !== "pid") if (task === "grow" && kept.length < 60) kept.push(Buffer.alloc(1e7, 1));
  return process.pid;
});
