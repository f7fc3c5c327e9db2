/*
 * Loads one announcement by profile and id and shows it in a dialog. The title, the line below it
 * and the body each depend on the query's state, so the dialog opens at once and fills in when the
 * answer arrives.
 */
import { useTranslation } from "react-i18next";
import { formatDateTime } from "#window/lib";
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogTitle,
} from "#window/ui";
import { useAnnouncement } from "./queries.ts";

interface AnnouncementDialogProps {
  profileId: string;
  id: string;
  onClose: () => void;
}

/** One announcement, whole and as plain text. */
export function AnnouncementDialog({ profileId, id, onClose }: AnnouncementDialogProps) {
  const { t } = useTranslation("main", { keyPrefix: "notifications" });
  // `isError` and `item` are checked separately: if the query fails while it still holds data, the
  // retry button and the body appear together.
  const { data: item, isError, refetch } = useAnnouncement(profileId, id);
  // Null is an answer without an announcement, while undefined means that no answer is there yet.
  const absence = item === null ? "announcementUnavailable" : "loading";
  // `open` is constant, so the dialog shows for as long as it is mounted, and `onClose` has to
  // make the parent remove it.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="flex flex-col">
        <DialogTitle>{item?.title ?? t("announcementsTab")}</DialogTitle>
        {isError ? (
          <Button
            variant="pill"
            size="pill-sm"
            className="mt-4 self-start"
            onClick={() => void refetch()}
          >
            {t("retry")}
          </Button>
        ) : (
          <DialogDescription>
            {item ? formatDateTime(new Date(item.createdAt).toISOString()) : t(absence)}
          </DialogDescription>
        )}
        {item && (
          <p
            // A long text scrolls between title and button, by keyboard too.
            tabIndex={0}
            className="focus-ring mt-4 overflow-y-auto text-[13px] leading-[1.7] wrap-anywhere whitespace-pre-wrap"
          >
            {item.data.announcement?.body}
          </p>
        )}
        <DialogFooter>
          <Button variant="pill" size="pill-lg" onClick={onClose}>
            {t("close")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
