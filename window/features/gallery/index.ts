import { lazily } from "#window/ui";

/** The library's pictures as a wall of thumbnails, for the sidebar. */
export const ImageGrid = lazily(async () => (await import("./image-grid.tsx")).ImageGrid);

/** One picture with its description, and the way to the others. It fills its parent. */
export const ImageViewerPage = lazily(
  async () => (await import("./image-viewer-page.tsx")).ImageViewerPage,
);
