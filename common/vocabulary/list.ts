/** Whether a value belongs to a closed list; narrows it to the list's type. */
export function isOneOf<T extends string>(list: readonly T[], value: unknown): value is T {
  return (list as readonly unknown[]).includes(value);
}
