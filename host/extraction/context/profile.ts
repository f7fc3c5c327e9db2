import type { SqliteStoreImpl } from "#store";
import { oneLine } from "#text";

/** Who the user is; kept in the library, so that it travels with its file. */
type UserProfile = {
  displayName?: string;
  /** The labels under which recordings and transcripts name the user. */
  aliases: string[];
  bio?: string;
  updatedAt?: string;
};

function getProfile(store: SqliteStoreImpl): UserProfile {
  return normalizeProfile(store.settings.get("profile"));
}

function normalizeProfile(stored: unknown): UserProfile {
  const { displayName, aliases, bio, updatedAt } = (stored ?? {}) as Record<string, unknown>;
  const names = Array.isArray(aliases) ? aliases.filter((alias) => typeof alias === "string") : [];
  return {
    ...(typeof displayName === "string" && { displayName: displayName.trim() }),
    aliases: names.map((alias) => alias.trim()).filter(Boolean),
    ...(typeof bio === "string" && { bio: bio.trim() }),
    ...(typeof updatedAt === "string" && { updatedAt }),
  };
}

/** Tells the model how to recognise the user in a text; empty without a profile. */
export function buildProfileBlock(store: SqliteStoreImpl): string {
  const { displayName, aliases, bio } = getProfile(store);
  if (!displayName && aliases.length === 0 && !bio) return "";
  return [
    "【用户档案 · 身份锚点】",
    displayName &&
      `- 用户本人：${oneLine(displayName)}（正文里用户一方说的第一人称“我”就是这个人）`,
    aliases.length > 0 &&
      `- 在录音/转录里的称呼：${aliases.map(oneLine).join("、")}。标着这些称呼的话是用户自己说的，其他名字都是对方，不是用户`,
    bio && `- 背景：${bio}`,
    "- 分析记忆和回答问题时，严格分清用户（“我”）和其他人：对方的身份、观点、经历和职位绝不能安到用户身上，第一人称的认知和感悟只属于用户自己",
    "- 语音转写常用匿名标签（如“说话人1”“说话人2”“Speaker 1”），和名字对不上。绝不能默认说话人1就是用户：根据背景、人物关系和各自说的内容判断谁是用户；仍然拿不准就如实写明不确定，不要归到用户名下",
    "【/用户档案】",
  ]
    .filter(Boolean)
    .join("\n");
}
