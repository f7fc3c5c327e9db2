import { useEffect, useState } from "react";
import { useProfiles } from "#window/lib";
import { ConnectionCard } from "./connection-card.tsx";
import { PlovikMeetings } from "./meetings.tsx";

/** Pairs the current profile with Plovik, and shows the meetings that have come. */
export function PlovikPage({ onOpenSource }: { onOpenSource: (sourceId: string) => void }) {
  const profileId = useProfiles().data?.currentId;
  const [changes, setChanges] = useState(0);
  useEffect(() => window.kestrilon.profiles.onChange(() => setChanges((count) => count + 1)), []);
  if (!profileId) return null;
  // It begins anew with every change of the profiles: a code made for one never shows under another.
  return (
    <div key={changes} className="space-y-7">
      <ConnectionCard profileId={profileId} />
      <PlovikMeetings profileId={profileId} onOpenSource={onOpenSource} />
    </div>
  );
}
