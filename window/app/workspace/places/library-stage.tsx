import { useNoRecords } from "#window/records";
import { EmptyBoxState } from "#window/states";
import { useAddress } from "../address.ts";
import { uploadQuietly } from "../sending/uploads.ts";
import { useStageEmpty } from "../stage-empty.ts";

/** What stands behind everything until a chat is opened; it tells a new user how to begin. */
export function LibraryStage({ active }: { active: boolean }) {
  const isEmpty = useStageEmpty();
  const noRecords = useNoRecords(useAddress(({ side }) => side === "record"));
  if (!active || !isEmpty) return null;
  return (
    <div className="grid h-full place-items-center">
      <EmptyBoxState noRecords={noRecords} onUpload={uploadQuietly} />
    </div>
  );
}
