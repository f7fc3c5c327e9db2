/*
 * Lays out the open library as one centred column, from the profile's name down to the footer. The
 * page itself reads just the profiles query and passes nothing to its child components.
 */
import { useProfiles } from "#window/lib";
import { OfflineBanner, SecureStorageAlert, ThemeToggle, Toaster } from "#window/ui";
import { DropArea } from "./drop-area.tsx";
import { LanguageChoice } from "./language-choice.tsx";
import { RecordList } from "./record-list.tsx";

/** The open library: its records, and the way in for new ones. */
export function WorkspacePage() {
  const { data } = useProfiles();
  // Undefined until the profiles arrive or when no id matches; the heading is then empty but
  // `min-h-8` keeps its height.
  const name = data?.profiles.find(({ id }) => id === data.currentId)?.name;
  return (
    <main className="mx-auto flex h-full max-w-[680px] flex-col gap-8 px-8 pt-16">
      <div className="pointer-events-none fixed inset-0">
        <Toaster />
        <OfflineBanner />
      </div>
      <SecureStorageAlert />
      <h1 className="min-h-8 text-[22px] leading-8 font-semibold tracking-tight">{name}</h1>
      <DropArea />
      <RecordList />
      <footer className="-mt-8 flex flex-wrap justify-between gap-4 border-t border-stone py-5">
        <LanguageChoice />
        <ThemeToggle />
      </footer>
    </main>
  );
}
