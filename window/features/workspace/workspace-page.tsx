import { useProfiles } from "#window/lib";
import { ThemeToggle } from "#window/ui";
import { DropArea } from "./drop-area.tsx";
import { LanguageChoice } from "./language-choice.tsx";
import { RecordList } from "./record-list.tsx";

/** The open library: its records, and the way in for new ones. */
export function WorkspacePage() {
  const { data } = useProfiles();
  const name = data?.profiles.find(({ id }) => id === data.currentId)?.name;
  return (
    <main className="mx-auto flex min-h-full max-w-[680px] flex-col gap-8 px-8 pt-16 pb-8">
      <h1 className="min-h-8 text-[22px] leading-8 font-semibold tracking-tight">{name}</h1>
      <DropArea />
      <div className="flex-1">
        <RecordList />
      </div>
      <footer className="flex flex-wrap justify-between gap-4 border-t border-stone pt-5">
        <LanguageChoice />
        <ThemeToggle />
      </footer>
    </main>
  );
}
