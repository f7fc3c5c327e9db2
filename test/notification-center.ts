import type { NotificationChange } from "#api";
import { NotificationCenter, NotificationStore } from "#notifications";
import { t } from "./english.ts";

/** A notification centre with a desktop that only notes what it is told. */
export function testCenter(path = ":memory:") {
  const desktop = {
    isFocused: true,
    changes: [] as NotificationChange[],
    /** The titles that the operating system shows, by id. */
    native: new Map<string, string>(),
  };
  const center = new NotificationCenter(new NotificationStore(path), {
    t,
    focused: () => desktop.isFocused,
    changed: (change) => desktop.changes.push(change),
    native: ({ id, title }) => desktop.native.set(id, title),
    dismiss: (ids) => ids.forEach((id) => desktop.native.delete(id)),
    navigate: async (target) => ({ ok: true, target }),
  });
  /** The titles that were shown as alerts in the window. */
  const alerts = () =>
    desktop.changes.flatMap(({ added, presentation }) =>
      presentation === "in-app" ? [added!.title] : [],
    );
  return { center, desktop, alerts, [Symbol.dispose]: () => center.store.close() };
}
