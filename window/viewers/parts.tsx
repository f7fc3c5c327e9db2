// What several viewers are made of.
import type { ComponentProps, ReactNode } from "react";
import { useTranslation } from "react-i18next";
import {
  Button,
  classes,
  FileTypeIcon,
  SegmentedPill,
  Skeleton,
  type FileFamily,
} from "#window/ui";

/** The column in which running text is read. */
export function Column({ className, ...props }: ComponentProps<"div">) {
  return <div className={classes("mx-auto max-w-190 px-5 py-4", className)} {...props} />;
}

/** A small line about what is shown. */
export function Note({ children }: { children: ReactNode }) {
  return <p className="mb-3 text-[11px] leading-[1.6] text-hint">{children}</p>;
}

/** The widths of the bars that stand for a file on its way, in per cent. */
const BARS = [55, 78, 61, 84];

type ViewerStatusProps =
  | { kind: "loading" }
  | { kind: "info"; text: string }
  | { kind: "error"; text: string; onRetry?: (() => unknown) | undefined };

export function ViewerStatus(status: ViewerStatusProps) {
  const { t } = useTranslation("common");
  if (status.kind === "loading")
    return (
      <div aria-busy className="space-y-3 p-5">
        {BARS.map((width) => (
          <Skeleton key={width} className="h-3" style={{ width: `${width}%` }} />
        ))}
      </div>
    );
  const isError = status.kind === "error";
  const retry = isError && status.onRetry;
  return (
    <div
      role={isError ? "alert" : undefined}
      className={classes(
        "grid h-full place-content-center justify-items-center gap-3 p-6 text-center text-[12.5px]",
        isError ? "text-error" : "text-hint",
      )}
    >
      <p>{status.text}</p>
      {retry && (
        <Button variant="pill" size="pill-sm" onClick={() => void retry()}>
          {t("retry")}
        </Button>
      )}
    </div>
  );
}

/** The status of a read that has no result: it has failed, or is still under way. */
export function ReadStatus({ error, onRetry }: { error: Error | null; onRetry?: () => unknown }) {
  return error ? (
    <ViewerStatus kind="error" text={error.message} onRetry={onRetry} />
  ) : (
    <ViewerStatus kind="loading" />
  );
}

interface PlaceholderProps {
  name: string;
  family: FileFamily;
  reason: string;
  onDownload?: (() => void) | undefined;
}

/** Stands for a file that can't be shown, and says why. */
export function Placeholder({ name, family, reason, onDownload }: PlaceholderProps) {
  const { t } = useTranslation("files");
  return (
    <div className="flex h-full flex-col items-center justify-center gap-2 p-6 text-center">
      <FileTypeIcon name={name} family={family} className="mb-1 size-11 [&_svg]:size-5.5" />
      <p className="max-w-full truncate font-medium">{name}</p>
      <p className="text-[12px] text-hint">{reason}</p>
      {onDownload && (
        <Button variant="pill" size="pill" className="mt-2" onClick={onDownload}>
          {t("files.download")}
        </Button>
      )}
    </div>
  );
}

/** Switches between the ways to show one file. */
export function ModeToggle<Mode extends string>(props: ComponentProps<typeof SegmentedPill<Mode>>) {
  return (
    <div className="flex shrink-0 *:p-0.5 [&_button]:px-2.5 [&_button]:font-sans [&_button]:text-[11px] [&_button]:tracking-normal">
      <SegmentedPill {...props} />
    </div>
  );
}
