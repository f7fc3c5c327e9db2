export { Sidebar } from "./sidebar.tsx";
export { SidebarTopPill } from "./top-pill.tsx";
