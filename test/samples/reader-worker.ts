import { serveTasks } from "../../host/records/files/serve-tasks.ts";

// A file reader that misbehaves on request.
serveTasks((task: "pid" | "die" | "spin" | "grow") => {
  if (task === "die") process.exit(3);
  const kept: Buffer[] = [];
  // oxlint-disable-next-line no-unmodified-loop-condition -- it is meant never to end
  while (task !== "pid") if (task === "grow" && kept.length < 60) kept.push(Buffer.alloc(1e7, 1));
  return process.pid;
});
