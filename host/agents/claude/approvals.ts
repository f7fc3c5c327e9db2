import type { PermissionResult } from "@anthropic-ai/claude-agent-sdk";
import type { ApprovalDecision, ApprovalQuestion } from "#harness";
import { messages } from "#language";
import { approvalActionText, toolActions, type ApprovalCard } from "#sessions";
import { fieldsOf, isObject, listOf, textOf } from "#text";
import { claudeText } from "./texts.ts";

type Input = Record<string, unknown>;

/** What the user is shown when Claude Code asks for leave to use a tool. */
export function approvalCard(name: string, input: Input): ApprovalCard {
  const [text, labels] = [messages(claudeText), messages(approvalActionText)];
  const asked = { provider: "claude", name, input };
  if (name === "AskUserQuestion") {
    const questions = questionsOf(input);
    const title = questions[0]?.question ?? labels.questions;
    return { ...asked, kind: "question", title, questions, actions: [] };
  }
  if (name === "ExitPlanMode") {
    return {
      ...asked,
      kind: "plan",
      title: text.planTitle,
      plan: textOf(input.plan) ?? "",
      actions: [
        { id: "implement", label: labels.implement, tone: "primary" },
        { id: "reject", label: labels.deny, tone: "danger" },
      ],
    };
  }
  return { ...asked, kind: "tool", title: text.toolTitle(name), actions: toolActions() };
}

const questionsOf = (input: Input): ApprovalQuestion[] =>
  listOf(input.questions)
    .map(fieldsOf)
    .map(({ question, header, options, multiSelect }, position) => ({
      id: String(position),
      question: textOf(question) ?? "",
      header: textOf(header),
      options: listOf(options)
        .map(fieldsOf)
        .map(({ label, description }) => ({
          label: textOf(label) ?? "",
          description: textOf(description),
        })),
      multiSelect: multiSelect === true,
      allowOther: true,
    }));

/** What the model is told of a refusal when the user wrote nothing. */
const REFUSALS: Partial<Record<ApprovalCard["kind"], string>> = {
  question: "用户跳过了提问",
  plan: "用户拒绝了这个计划",
};

/** The user's decision on a card as Claude Code takes it. */
export function toPermissionResult(
  decision: ApprovalDecision,
  { kind, name, questions = [] }: ApprovalCard,
  input: Input,
): PermissionResult {
  if (decision.behavior === "deny") {
    const message = decision.message || (REFUSALS[kind] ?? "用户拒绝了这次操作");
    return { behavior: "deny", message, ...(decision.interrupt && { interrupt: true }) };
  }
  if (kind === "plan") return { behavior: "allow", updatedInput: input };
  if (kind === "question") {
    const answers = questions.flatMap(({ id, question }) => {
      const labels = decision.answers?.[id] ?? [];
      return labels.length > 0 ? [[question, labels.join(", ")] as const] : [];
    });
    return { behavior: "allow", updatedInput: { ...input, answers: Object.fromEntries(answers) } };
  }
  const updatedInput = isObject(decision.updatedInput) ? decision.updatedInput : input;
  if (decision.scope !== "session") return { behavior: "allow", updatedInput };
  const rules = [{ toolName: name }];
  return {
    behavior: "allow",
    updatedInput,
    updatedPermissions: [{ type: "addRules", rules, behavior: "allow", destination: "session" }],
  };
}
