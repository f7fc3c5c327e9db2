import type { ReactNode } from "react";
import { Store } from "#window/lib";

interface QuestionText {
  title: string;
  description?: string;
  /** Withdraws the question, which then counts as cancelled. */
  signal?: AbortSignal;
}

interface ButtonTexts {
  confirmText?: string;
  tone?: "danger" | "primary";
}

export interface ConfirmOptions extends QuestionText, ButtonTexts {
  cancelText?: string;
}

export interface PromptOptions extends QuestionText, ButtonTexts {
  placeholder?: string;
  initialValue?: string;
}

export interface DialogOptions<Answer> extends QuestionText {
  /** Draws the body with its own buttons; `close` ends the dialog with an answer. */
  render: (close: (answer: Answer) => void) => ReactNode;
}

/** A question on the screen. It ends once, with the first answer. */
export type Question = {
  id: number;
  cancel: () => void;
} & (
  | { kind: "confirm"; options: ConfirmOptions; answer: (isConfirmed: boolean) => void }
  | { kind: "prompt"; options: PromptOptions; answer: (text: string) => void }
  | { kind: "custom"; options: DialogOptions<unknown>; answer: (value: unknown) => void }
);

/** The one question that waits for its answer. */
export const question = new Store<Question | null>(null);
let lastId = 0;

/** For when what it asks about is no longer there; it counts as cancelled. */
export const withdrawQuestion = () => question.get()?.cancel();

type Kind<Name extends Question["kind"]> = Extract<Question, { kind: Name }>;

/** Puts a question in place of the present one, which counts as cancelled. */
function ask<Name extends Question["kind"], Answer>(
  kind: Name,
  options: Kind<Name>["options"],
  cancelled: Answer,
): Promise<Answer> {
  withdrawQuestion();
  const id = ++lastId;
  return new Promise((resolve) => {
    const answer = (value: Answer) => {
      if (question.get()?.id !== id) return;
      question.set(null);
      resolve(value);
    };
    const cancel = () => answer(cancelled);
    options.signal?.addEventListener("abort", cancel, { once: true });
    question.set({ id, kind, options, answer, cancel } as Question);
  });
}

/** Asks yes or no; unless told otherwise about something that cannot be taken back. */
export function confirm(options: ConfirmOptions): Promise<boolean> {
  return ask("confirm", options, false);
}

/** Asks for one line of text, which comes trimmed; null when the user gives none. */
export function prompt(options: PromptOptions): Promise<string | null> {
  return ask<"prompt", string | null>("prompt", options, null);
}

/** Shows a body of the caller's own; null when the user closes it. */
export function openDialog<Answer>(options: DialogOptions<Answer>): Promise<Answer | null> {
  return ask<"custom", Answer | null>("custom", options, null);
}
