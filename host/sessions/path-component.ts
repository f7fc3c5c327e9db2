/** Whether an id can name a folder: a single component of a path, and not "." or "..". */
export const isPathComponent = (id: string): boolean => !/^\.*$|[/\\:\0]/.test(id);

export function requirePathComponent(sessionId: string): void {
  if (!isPathComponent(sessionId)) {
    throw new Error(`not a session id: ${JSON.stringify(sessionId)}`);
  }
}
