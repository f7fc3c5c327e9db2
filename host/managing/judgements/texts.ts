import { defineMessages } from "#language";

/** How a judgement about a memory reads; it is kept in the language in which it was made. */
export const attitudeMessages = defineMessages(
  {
    labels: { endorsed: "认同", opposed: "反对", undecided: "未定" },
    judges: { endorsed: "认同", opposed: "反对", undecided: "未定" },
    label: (stance: string) => `${stance}:`,
    description: (judges: string, title: string) => `用户对「${title}」表示${judges}`,
  },
  {
    labels: { endorsed: "Agree", opposed: "Disagree", undecided: "Undecided" },
    judges: {
      endorsed: "agrees with",
      opposed: "disagrees with",
      undecided: "is undecided about",
    },
    label: (stance) => `${stance}: `,
    description: (judges, title) => `User ${judges} "${title}"`,
  },
);
