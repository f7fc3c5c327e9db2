export { EmptyBoxState } from "./empty-box-state.tsx";
export { KiteState } from "./kite-state.tsx";
export { OfflineState } from "./offline-state.tsx";
export { WorkingState } from "./working-state.tsx";
