/*
 * Keeps what a person is told when organizing is refused or stops midway, in Chinese and English
 * under the same keys, so that the code picks a key and never a language.
 */
import { defineMessages } from "#language";

export const hierarchyErrors = defineMessages(
  {
    running: "正在整理，请稍后重试",
    previewChanged: "默认模型已变化，请重新确认",
    libraryChanged: "整理期间记忆有了变化，已完成的部分已保存，请再整理一次",
    // The reason goes in as it comes, untranslated.
    noEmbeddings: (reason: string) => `本机的语义模型现在不可用（${reason}），请检查网络后重试`,
    stopped: (reason: string) => `整理中途停止（${reason}），已完成的部分已保存`,
  },
  {
    running: "Already organizing; try again later",
    previewChanged: "The default model changed; please preview again",
    libraryChanged:
      "The memory changed meanwhile. What was finished is saved; please organize again",
    noEmbeddings: (reason) =>
      `The local embedding model is not available (${reason}); check the connection and try again`,
    stopped: (reason) => `Organizing stopped midway (${reason}). What was finished is saved`,
  },
);
