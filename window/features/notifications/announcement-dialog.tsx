import { useTranslation } from "react-i18next";
import { intlLocale } from "#window/lib";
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
  const { data: item, isError, refetch } = useAnnouncement(profileId, id);
  const absence = item === null ? "announcementUnavailable" : "loading";
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogTitle>{item?.title ?? t("announcementsTab")}</DialogTitle>
        {isError ? (
          <Button variant="ghost" className="mt-4" onClick={() => void refetch()}>
            {t("retry")}
          </Button>
        ) : (
          <DialogDescription>
            {item ? new Date(item.createdAt).toLocaleString(intlLocale()) : t(absence)}
          </DialogDescription>
        )}
        {item && (
          <p className="mt-4 text-[13px] leading-[1.7] wrap-anywhere whitespace-pre-wrap">
            {item.data.announcement?.body}
          </p>
        )}
        <DialogFooter>
          <Button variant="ghost" onClick={onClose}>
            {t("close")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
