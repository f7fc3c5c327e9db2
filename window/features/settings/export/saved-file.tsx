import { revealInFolder, revealLabel } from "#window/lib";
import { Button, toastError } from "#window/ui";

/** Where a file was saved, and the way to it. */
export function SavedFile({ path }: { path: string }) {
  return (
    <div className="flex items-center gap-3 rounded-card border border-success/40 bg-success/8 px-3.5 py-2.5">
      <span className="min-w-0 flex-1 font-mono text-[11.5px] wrap-anywhere">{path}</span>
      <Button
        variant="text-accent"
        size="inline"
        className="text-[12px]"
        onClick={() => void revealInFolder(path).catch(toastError)}
      >
        {revealLabel()}
      </Button>
    </div>
  );
}
