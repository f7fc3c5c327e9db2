import { contains, normalized } from "#harness";
import { revealInFolder } from "#window/lib";
import { toastError } from "#window/ui";

/** Looking at a network path signs the user in at its server, and agents can name any path. */
export function canReveal(abs: string, cwd: string): boolean {
  const [share] = /^\/\/[^/]*(\/[^/]*)?/.exec(normalized(abs)) ?? [];
  return share === undefined || contains(share, normalized(cwd));
}

/** Shows a file in the system's file manager. */
export function reveal(abs: string): void {
  revealInFolder(abs).catch(toastError);
}
