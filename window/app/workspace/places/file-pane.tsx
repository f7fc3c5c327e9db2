/*
 * Shows the file that the address names in a split pane, or nothing when there is no usable
 * reference. The outer component decides whether there is a pane; the inner one subscribes to
 * tabs, hit and session only while it is mounted.
 */
import { useMemo } from "react";
import { FilePane } from "#window/features/files";
import { fileTabsOf, parseFileRef, useStore, type FileRef } from "#window/lib";
import { liveSessionOf } from "../address-operations.ts";
import { fileOpenRequest, go, useAddress } from "../address.ts";
import { SplitPane } from "../split-divider.tsx";

export function FilePanePlace() {
  const file = useAddress((address) => address.file);
  // Parsed again only when `file` changes, so other renders hand on the same object.
  const fileRef = useMemo(() => parseFileRef(file), [file]);
  return (
    fileRef && (
      <SplitPane>
        <OpenFiles fileRef={fileRef} />
      </SplitPane>
    )
  );
}

function OpenFiles({ fileRef }: { fileRef: FileRef }) {
  return (
    <FilePane
      fileRef={fileRef}
      hit={useAddress(({ fileHit }) => fileHit)}
      openRequest={useStore(fileOpenRequest)}
      sessionId={useAddress(liveSessionOf)}
      tabs={useAddress(fileTabsOf)}
      onClose={go.closeFile}
      onSelectTab={go.selectFile}
      onCloseTab={go.closeFileTab}
      onOpen={go.openFile}
      onOpenSource={go.openSource}
    />
  );
}
