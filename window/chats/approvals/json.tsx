interface JsonProps {
  label: string;
  value: unknown;
}

/** What a call was given or gave back, to be read by people. */
export function Json({ label, value }: JsonProps) {
  return (
    <div>
      <p className="mb-1 text-[11px] text-hint">{label}</p>
      <pre
        // Long values scroll, by keyboard too.
        tabIndex={0}
        className="focus-ring max-h-55 overflow-y-auto rounded-card bg-ink/5 px-3 py-2 font-mono text-[11.5px] leading-[1.6] break-all whitespace-pre-wrap text-paper"
      >
        {typeof value === "string" ? value : JSON.stringify(value, null, 2)}
      </pre>
    </div>
  );
}
