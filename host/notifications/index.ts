export { AnnouncementSync } from "./announcements.ts";
export { NotificationCenter, type NotificationHost } from "./center.ts";
export { observeConversations } from "./conversations.ts";
export { observeProcessing } from "./processing.ts";
export { NotificationStore } from "./store.ts";
