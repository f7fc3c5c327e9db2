import { StatePicture, type StateProps } from "./state-picture.tsx";

/** The figure types while a stage waits for its first data. */
export function WorkingState({ active }: StateProps) {
  return <StatePicture scene="working" active={active} />;
}
