import figure from "./drawings/figure.svg?no-inline";

/** The figure alone, as the mark of the program's own agent. */
export function FigureMark({ height }: { height: number }) {
  return <img src={figure} alt="" draggable={false} className="select-none" style={{ height }} />;
}
