import { defineMessages, plural } from "#language";

/** Texts of the cards that the conversation shows; the reasons also reach the model. */
export const cardMessages = defineMessages(
  {
    notAttachment: "不是本会话的附件(只能沉淀附件清单里列出的文件)",
    noSession: "没有会话身份,不能沉淀附件",
    attachmentGone: "原件已不在(附件被删了?)",
    saveOne: (name: string) => `沉淀「${name}」`,
    saveMany: (count: number) => `沉淀 ${count} 个附件`,
    noted: "记下的内容",
    record: "记录",
  },
  {
    notAttachment:
      "Not an attachment in this session (only files in the attachment list can be saved)",
    noSession: "No session identity, so attachments cannot be saved",
    attachmentGone: "The original is gone (was the attachment deleted?)",
    saveOne: (name) => `Save "${name}"`,
    saveMany: (count) => `Save ${plural(count, "attachment", "attachments")}`,
    noted: "Noted content",
    record: "Record",
  },
);
