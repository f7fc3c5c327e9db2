import { errorText, Store } from "#window/lib";

export type ToastTone = "info" | "success" | "error";

export interface ToastAction {
  label: string;
  onClick: () => void;
}

export interface ToastItem {
  id: number;
  text: string;
  tone: ToastTone;
  title?: string | undefined;
  action?: ToastAction | undefined;
}

const SHOWN = 3;
let lastId = 0;

/** The notices on the screen, oldest first. */
export const toasts = new Store<readonly ToastItem[]>([]);

/** Shows a short notice for `ms` milliseconds; the fourth pushes the oldest out. */
export function toast(
  text: string,
  tone: ToastTone = "info",
  ms = 3200,
  title?: string,
  action?: ToastAction,
): number {
  const id = ++lastId;
  toasts.set([...toasts.get(), { id, text, tone, title, action }].slice(-SHOWN));
  setTimeout(() => dismissToast(id), ms);
  return id;
}

export function dismissToast(id: number): void {
  const others = toasts.get().filter((item) => item.id !== id);
  if (others.length < toasts.get().length) toasts.set(others);
}

/** Tells the user of a failure. It fits a promise's `catch`, which then answers undefined. */
export function toastError(error: unknown): undefined {
  toast(errorText(error), "error", 6000);
}
