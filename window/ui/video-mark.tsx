import { Play } from "lucide-react";

/** Tells a video's thumbnail from a picture's; it lies in the corner of its positioned parent. */
export function VideoMark() {
  return (
    <span className="absolute bottom-1 left-1 grid size-4.5 place-items-center rounded-full bg-background/75">
      <Play size={9} fill="currentColor" aria-hidden />
    </span>
  );
}
