/*
 * Converts transactions between objects with hex texts and the protobuf bytes that get hashed and
 * signed. encodeRaw packs the contract's value first and then the message around it; decodeRaw
 * unpacks the outer message and picks the inner one by the contract's number. Both rely on
 * withBytes, which uses the schema to tell which fields are bytes.
 */
import protobuf from 'protobufjs';

/** Tron's own messages, as far as transfers of TRX and of tokens need them. */
const { root } = protobuf.parse(
  `syntax = "proto3";
  message Raw {
    bytes ref_block_bytes = 1;
    bytes ref_block_hash = 4;
    int64 expiration = 8;
    bytes data = 10;
    repeated Contract contract = 11;
    int64 timestamp = 14;
    int64 fee_limit = 18;
  }
  message Contract {
    int32 type = 1;
    Parameter parameter = 2;
  }
  message Parameter {
    string type_url = 1;
    bytes value = 2;
  }
  message TransferContract {
    bytes owner_address = 1;
    bytes to_address = 2;
    int64 amount = 3;
  }
  message TriggerSmartContract {
    bytes owner_address = 1;
    bytes contract_address = 2;
    int64 call_value = 3;
    bytes data = 4;
  }`,
  { keepCase: true },
);

/**
 * The numbers that stand for the contracts in the bytes. The keys are also the names of messages
 * in the schema, so a new type needs an entry here and a message there.
 */
const contractTypes = { TransferContract: 1, TriggerSmartContract: 31 };
export type TronContractType = keyof typeof contractTypes;

/** A contract call or a payment inside a transaction. Bytes are hex texts. */
export interface TronContract {
  readonly type: TronContractType;
  readonly parameter: {
    readonly type_url: string;
    readonly value: Readonly<Record<string, string | number>>;
  };
}

export interface TronRaw {
  /**
   * Exactly one contract: encodeRaw and decodeRaw handle only the first.
   */
  readonly contract: readonly [TronContract];
  readonly ref_block_bytes: string;
  readonly ref_block_hash: string;
  readonly expiration: number;
  readonly timestamp: number;
  readonly fee_limit?: number;
  readonly data?: string;
}

export function encodeRaw({ contract: [{ type, parameter }], ...raw }: TronRaw): Uint8Array {
  // The inner message has to be bytes already, because withBytes changes only the top fields of
  // Raw and does not reach into the contract.
  const value = encode(type, parameter.value);
  return encode('Raw', {
    ...raw,
    contract: [{ type: contractTypes[type], parameter: { type_url: parameter.type_url, value } }],
  });
}

/** Throws any kind of error unless the bytes are a transaction with a payment or a contract call. */
export function decodeRaw(bytes: Uint8Array): TronRaw {
  const raw = decode('Raw', bytes);
  const [{ type, parameter }] = raw['contract'] as {
    type: number;
    parameter: { type_url: string; value: Uint8Array };
  }[];
  // For an unknown number find returns undefined, and taking it apart throws.
  const [name] = Object.entries(contractTypes).find(([, number]) => number === type) as [
    TronContractType,
    number,
  ];
  const { type_url, value } = parameter;
  return {
    ...raw,
    contract: [{ type: name, parameter: { type_url, value: decode(name, value) } }],
  } as unknown as TronRaw;
}

function encode(name: string, message: Readonly<Record<string, unknown>>): Uint8Array {
  const type = root.lookupType(name);
  return type
    .encode(type.fromObject(withBytes(type, message, (hex) => Buffer.from(hex as string, 'hex'))))
    .finish();
}

function decode(name: string, bytes: Uint8Array): Record<string, never> {
  const type = root.lookupType(name);
  // int64 fields become plain numbers, which are exact up to 2 ** 53. Fields missing from the
  // bytes are missing here too, so readers need their own defaults.
  const message = type.toObject(type.decode(bytes), { longs: Number });
  return withBytes(type, message, (value) => Buffer.from(value as Uint8Array).toString('hex')) as Record<
    string,
    never
  >;
}

/**
 * Applies the change to the message's own bytes fields and leaves nested messages alone. A field
 * name that the schema lacks throws.
 */
function withBytes(
  type: protobuf.Type,
  message: Readonly<Record<string, unknown>>,
  change: (value: unknown) => unknown,
) {
  return Object.fromEntries(
    Object.entries(message).map(([name, value]) => [
      name,
      type.fields[name].type === 'bytes' ? change(value) : value,
    ]),
  );
}
