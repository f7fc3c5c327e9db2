import { useRef } from "react";

/** The system's file dialog: `input` has to stand beside what calls `choose`. */
export function useFileChooser(
  onFiles: (files: File[]) => void,
  accept?: string,
  { multiple = true } = {},
) {
  const chooser = useRef<HTMLInputElement>(null);
  const input = (
    <input
      ref={chooser}
      type="file"
      multiple={multiple}
      hidden
      accept={accept}
      onChange={({ target }) => {
        const files = [...(target.files ?? [])];
        // The same file can be chosen again.
        target.value = "";
        if (files.length) onFiles(files);
      }}
    />
  );
  return { input, choose: () => chooser.current?.click() };
}
