import { defineMessages } from "#language";

/** The labels of what every agent offers the user to choose from. */
export const approvalActionText = defineMessages(
  {
    allow: "允许",
    allowOnce: "允许一次",
    allowSession: "本会话一直允许",
    deny: "拒绝",
    implement: "开始实现",
    questions: "需要你回答几个问题",
  },
  {
    allow: "Allow",
    allowOnce: "Allow once",
    allowSession: "Always allow in this session",
    deny: "Deny",
    implement: "Implement",
    questions: "A few questions for you",
  },
);
