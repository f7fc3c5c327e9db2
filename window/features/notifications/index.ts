export { NotificationCenter } from "./notification-center.tsx";
