// Writes model files in the ONNX format, whose parts are protocol-buffer messages, for models that are
// small enough to be made on the spot.

type TensorType = "float" | "uint8" | "int8" | "int64";
const TYPES: Record<TensorType, number> = { float: 1, uint8: 2, int8: 3, int64: 7 };

export type Tensor = { name: string; type: TensorType; shape: number[]; data: ArrayBufferView };
export type Operator = {
  type: string;
  inputs: string[];
  outputs: string[];
  attributes?: Record<string, number>;
};
/** A size given as a word is dynamic: any size fits. */
type Port = { name: string; type: TensorType; shape: (number | string)[] };

type OnnxGraph = {
  inputs: Port[];
  outputs: Port[];
  operators: Operator[];
  weights: Tensor[];
};

export function onnxModel({ inputs, outputs, operators, weights }: OnnxGraph): Uint8Array {
  const graph = message([
    ...operators.map((operator) => field(1, operatorMessage(operator))),
    field(2, "graph"),
    ...weights.map((tensor) => field(5, tensorMessage(tensor))),
    ...inputs.map((port) => field(11, portMessage(port))),
    ...outputs.map((port) => field(12, portMessage(port))),
  ]);
  return message([field(1, 8), field(7, graph), field(8, message([field(1, ""), field(2, 17)]))]);
}

function operatorMessage({ type, inputs, outputs, attributes = {} }: Operator): Uint8Array {
  const INTEGER = 2;
  return message([
    ...inputs.map((name) => field(1, name)),
    ...outputs.map((name) => field(2, name)),
    field(4, type),
    ...Object.entries(attributes).map(([name, value]) =>
      field(5, message([field(1, name), field(3, value), field(20, INTEGER)])),
    ),
  ]);
}

function tensorMessage({ name, type, shape, data }: Tensor): Uint8Array {
  const bytes = new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
  const sizes = shape.map((size) => field(1, size));
  return message([...sizes, field(2, TYPES[type]), field(8, name), field(9, bytes)]);
}

function portMessage({ name, type, shape }: Port): Uint8Array {
  const sizes = shape.map((size) =>
    field(1, message([field(typeof size === "string" ? 2 : 1, size)])),
  );
  const tensor = message([field(1, TYPES[type]), field(2, message(sizes))]);
  return message([field(1, name), field(2, message([field(1, tensor)]))]);
}

/** A protocol-buffer field: a number as a varint, a text or message with its length before it. */
function field(number: number, value: number | string | Uint8Array): Uint8Array {
  if (typeof value === "number") return message([varint(number * 8), varint(value)]);
  const bytes = typeof value === "string" ? new TextEncoder().encode(value) : value;
  return message([varint(number * 8 + 2), varint(bytes.length), bytes]);
}

function varint(value: number): Uint8Array {
  const bytes: number[] = [];
  for (; value > 127; value = Math.floor(value / 128)) bytes.push((value % 128) + 128);
  return Uint8Array.of(...bytes, value);
}

function message(parts: Uint8Array[]): Uint8Array {
  return new Uint8Array(Buffer.concat(parts));
}
