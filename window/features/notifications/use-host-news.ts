/*
 * Connects React to the host's notification events: one hook reports what is shown, and two
 * subscribe to changes and navigations. Subscriptions last as long as the component, while effect
 * events let them call the newest callback.
 */
import { useEffect, useEffectEvent, useRef } from "react";
import type { NotificationChange, NotificationContext, NotificationNavigation } from "#api";

/** How many navigations are remembered as handled. */
const REMEMBERED = 200;

/** Tells the host what the window shows. */
export function useContextReport(context: NotificationContext): void {
  // Compared as text, so a new object with the same content sends no second report.
  const shown = JSON.stringify(context);
  useEffect(() => {
    window.kestrilon.notifications.context(JSON.parse(shown)).catch(() => {});
  }, [shown]);
}

export function useChanges(
  profileId: string,
  onChange: (change: NotificationChange) => void,
): void {
  const take = useEffectEvent((change: NotificationChange) => {
    if (change.counts.profileId === profileId) onChange(change);
  });
  useEffect(() => window.kestrilon.notifications.onChange(take), []);
}

/** Follows clicks on the operating system's notifications, also one from before the window stood. */
export function useNavigations(onNavigation: (navigation: NotificationNavigation) => void): void {
  const handled = useRef<string[]>([]);
  const take = useEffectEvent((navigation: NotificationNavigation | null) => {
    // The same navigation can come both as an event and as the answer to the first question; its
    // id lets it act once.
    if (!navigation || handled.current.includes(navigation.id)) return;
    handled.current = [...handled.current, navigation.id].slice(-REMEMBERED);
    onNavigation(navigation);
    window.kestrilon.notifications.acknowledgeNavigation(navigation.id).catch(() => {});
  });
  useEffect(() => {
    const { onNavigate, navigation } = window.kestrilon.notifications;
    // Listening starts before asking, so that a click in between is not missed.
    const stop = onNavigate(take);
    navigation().then(take, () => {});
    return stop;
  }, []);
}
