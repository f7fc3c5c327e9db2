import { useTranslation } from "react-i18next";
import { useDesktopState } from "#window/lib";
import { FigureMark } from "#window/ui";

const mark =
  "mt-1 flex size-6.5 shrink-0 items-center justify-center overflow-hidden rounded-full select-none";

/** For screen readers: a heading, by which users can go from one speaker to the next. */
const Speaker = ({ name }: { name: string }) => <h2 className="sr-only select-none">{name}</h2>;

/** Stands before everything that the agent says. */
export function AgentMark() {
  const { t } = useTranslation("memory");
  return (
    <>
      <Speaker name={t("memoryLabel.speakerAssistant")} />
      <span aria-hidden className={`${mark} bg-accent/14`}>
        <FigureMark height={18} />
      </span>
    </>
  );
}

/** One letter of a one-word name, two of a longer one; the first character of a Chinese name. */
function userInitials(name: string | null): string {
  const [first = "", second = ""] = (name ?? "").trim().split(/\s+/);
  const [initial = ""] = first;
  if (!/[a-z]/i.test(initial)) return initial;
  return (initial + (/^[a-z]/i.exec(second)?.[0] ?? "")).toUpperCase();
}

/** Stands before everything that the user says. */
export function UserMark() {
  const { t } = useTranslation("agent");
  const { name = null, avatar } = useDesktopState().data?.identity ?? {};
  return (
    <>
      <Speaker name={t("chat.me")} />
      {avatar ? (
        <img src={avatar} alt="" className={`${mark} object-cover`} />
      ) : (
        <span aria-hidden className={`${mark} bg-ink/10 text-[10.5px] font-medium text-paper`}>
          {userInitials(name) || t("chat.me")}
        </span>
      )}
    </>
  );
}
