/*
 * Joins the picture viewer and the sidebar's picture grid through the `image` field of the
 * address: the grid sets it, the viewer shows it, and the grid gets it back as its selection.
 */
import { ImageGrid, ImageViewerPage } from "#window/features/gallery";
import { go, useAddress } from "../address.ts";
import { leaveSettings } from "../page-state.ts";

const openImage = leaveSettings((sourceId: string) => go.openImage(sourceId));
/**
 * Moving between pictures passes `true`, which opening one from the grid leaves out.
 */
const pageTo = (sourceId: string) => go.openImage(sourceId, true);

export function ImagePlace() {
  return (
    <ImageViewerPage
      sourceId={useAddress(({ image }) => image ?? "")}
      onNavigate={pageTo}
      onClose={go.closeStage}
      onOpenSource={go.openSource}
    />
  );
}

/**
 * A component of its own, because `imageGrid` is a plain function and the hook needs a component
 * to belong to.
 */
function ImageGridPlace({ query }: { query: string }) {
  const selectedId = useAddress(({ image }) => image);
  return <ImageGrid query={query} selectedId={selectedId} onOpen={openImage} />;
}

/** What the sidebar draws in place of the rows of pictures. */
export const imageGrid = (query: string) => <ImageGridPlace query={query} />;
