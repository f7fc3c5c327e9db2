import { memo, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { UserItem } from "#harness";
import { ReferenceAttachments } from "../files/attachments.tsx";
import { UserMark } from "./marks.tsx";

/** What the user says, at the right. */
export function UserBubble({ children }: { children: ReactNode }) {
  return (
    <div className="flex flex-row-reverse gap-3">
      <UserMark />
      <div className="max-w-[80%] min-w-0 rounded-[16px] rounded-tr-[5px] bg-accent/11 px-4 py-2.5 text-[14px] leading-[1.7] wrap-anywhere whitespace-pre-wrap">
        {children}
      </div>
    </div>
  );
}

function Tag({ children, title }: { children: ReactNode; title?: string }) {
  return (
    <span
      title={title}
      className="mr-2 rounded-full bg-accent/15 px-2 py-px align-[1px] text-[10.5px] text-accent"
    >
      {children}
    </span>
  );
}

export const UserRow = memo(function UserRow({ item }: { item: UserItem }) {
  const { t } = useTranslation("agent");
  return (
    <UserBubble>
      {item.steer && <Tag>{t("chat.steer")}</Tag>}
      {item.skill && (
        <Tag title={t("chat.skillTitle")}>{t("chat.skill", { name: item.skill })}</Tag>
      )}
      {item.text}
      {item.attachments.length > 0 && <ReferenceAttachments attachments={item.attachments} />}
    </UserBubble>
  );
});
