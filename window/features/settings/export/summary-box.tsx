import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { BackupSummary } from "#api";
import { formatDateTime } from "#window/lib";
import { Button } from "#window/ui";

const ISSUES_AT_ONCE = 50;

/** What a backup holds, and what it lacks. */
export function SummaryBox({ summary }: { summary: BackupSummary }) {
  const { t } = useTranslation("settings", { keyPrefix: "backup" });
  const { profiles, counts, files, bytes, createdAt, issues } = summary;
  const [issuesShown, setIssuesShown] = useState(ISSUES_AT_ONCE);
  return (
    <div className="space-y-1 rounded-card border border-stone bg-surface px-3.5 py-2.5 text-[12px] leading-5">
      <p>{t("counts", { ...counts, profiles: profiles.length })}</p>
      <p className="text-hint">
        {t("files", { files, mb: (bytes / 1024 / 1024).toFixed(1) })} · {formatDateTime(createdAt)}
      </p>
      {issues.length > 0 && (
        <div className="space-y-1 text-error">
          <p>{t("missing", { count: issues.length })}</p>
          <ul
            tabIndex={0}
            className="focus-ring max-h-36 overflow-y-auto font-mono text-[11px] wrap-anywhere"
          >
            {issues.slice(0, issuesShown).map(({ path, reason }) => (
              <li key={reason + path}>
                {path} · {t(`issue.${reason}`)}
              </li>
            ))}
          </ul>
          {issues.length > issuesShown && (
            <Button
              variant="text-accent"
              size="inline"
              onClick={() => setIssuesShown(issuesShown + ISSUES_AT_ONCE)}
            >
              {t("more")}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}
