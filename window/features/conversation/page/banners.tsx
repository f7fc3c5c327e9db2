import { Archive, Info } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { Snapshot } from "#harness";
import { isSessionArchived, useSetSessionArchived } from "#window/chats";
import { retryAgentSession } from "#window/lib";
import { Alert, Button, ErrorState } from "#window/ui";

function ArchivedBanner({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("agent");
  const { mutate, isPending } = useSetSessionArchived();
  return (
    <Alert>
      <Archive aria-hidden />
      <div className="min-w-0 flex-1">
        <p className="font-medium">{t("chat.archivedTitle")}</p>
        <p className="text-[12px] text-hint">{t("chat.archivedDescription")}</p>
      </div>
      <Button
        variant="pill"
        size="pill-md"
        className="self-center"
        disabled={isPending}
        onClick={() => mutate({ sessionId, archived: false })}
      >
        {t("sessionList.restore")}
      </Button>
    </Alert>
  );
}

/** What the user should know before writing on; `error` is that of the chat's stream. */
export function Banners({
  snapshot: { sessionId, header, run },
  error,
}: {
  snapshot: Snapshot;
  error: unknown;
}) {
  const { t } = useTranslation("agent");
  return (
    <div className="mx-auto w-column space-y-2 pb-2 empty:hidden">
      {isSessionArchived(header) && <ArchivedBanner sessionId={sessionId} />}
      {run.memoryStale && (
        <Alert variant="info">
          <Info aria-hidden />
          {t("chat.memoryStale")}
        </Alert>
      )}
      {error !== null && (
        <ErrorState variant="inline" error={error} onRetry={() => retryAgentSession(sessionId)} />
      )}
    </div>
  );
}
