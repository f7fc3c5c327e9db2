// Only a first run loads this door.
export { Onboarding } from "./onboarding.tsx";
