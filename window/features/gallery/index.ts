import { lazy } from "react";

/** The library's pictures as a wall of thumbnails, for the sidebar. */
export const ImageGrid = lazy(async () => ({
  default: (await import("./image-grid.tsx")).ImageGrid,
}));

/** One picture with its description, and the way to the others. It fills its parent. */
export const ImageViewerPage = lazy(async () => ({
  default: (await import("./image-viewer-page.tsx")).ImageViewerPage,
}));
