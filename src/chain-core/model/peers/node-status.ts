/*
 * Describes what a node is doing and how far it has got. Each status has its own progress class
 * and its own slot in the message, and the `progresses` table connects them. Setting the status
 * empties the slots and fills the matching one, and `progress` reads the slot of the current
 * status. The slots and the raw status number are hidden fields, so `toJSON` and `assign`
 * translate between them and the plain form with `status` and `progressEvent`.
 */
import { NODE_STATUS, PROGRESS_EVENT } from '../field-numbers';
import { computed, enumeration, hidden, message, optional, text, uint32 } from '../wire/fields';
import { defineModel, type ModelClass } from '../wire/message-model';

/** The work that a node is doing. */
export enum NodeStatus {
  /**
   * The numbers start at 1. A status of 0 has no entry in `progresses`, so a model with it has no
   * progress.
   */
  REBUIDING = 1,
  PEER_SCANNING,
  REPLAY_BLOCK,
  GENERATING,
  ROLLBACK,
}

/** The kind of bar that shows the progress. */
export enum ProgressMode {
  DETERMINATE = 1,
  BUFFER,
  QUERY,
}

/**
 * The reported numbers are stored unchanged, and the limit is applied on reading. `loaded` and
 * `buffer` may therefore be set before `total`: with 150 reported, `loaded` reads 100 while the
 * total is 100, and 150 once the total is 200.
 */
export class ProgressEventModel extends defineModel('ProgressEventModel', {
  type: text(PROGRESS_EVENT.type),
  mode: enumeration<ProgressMode>(PROGRESS_EVENT.mode, ProgressMode),
  loaded: computed<number>(),
  buffer: computed<number>(),
  total: uint32(PROGRESS_EVENT.total),
  reportedLoaded: hidden(uint32(PROGRESS_EVENT.reportedLoaded)),
  reportedBuffer: hidden(uint32(PROGRESS_EVENT.reportedBuffer)),
}) {
  /** Never more than the total, even if a peer reports more. */
  get loaded(): number {
    return Math.min(this.reportedLoaded, this.total);
  }

  set loaded(loaded: number) {
    this.reportedLoaded = loaded;
  }

  get buffer(): number {
    return Math.min(this.reportedBuffer, this.total);
  }

  set buffer(buffer: number) {
    this.reportedBuffer = buffer;
  }

  /**
   * `loaded` and `buffer` are computed, so their values go through the setters into the reported
   * fields. A missing value or 0 leaves the reported number as it is.
   */
  override assign(record: Readonly<Record<string, unknown>>): void {
    super.assign(record);
    if (record['loaded']) this.loaded = Number(record['loaded']);
    if (record['buffer']) this.buffer = Number(record['buffer']);
  }
}

/**
 * Makes a separate class for each status with the same fields. The classes must stay distinct,
 * because `NodeStatusModel` finds the slot of an event by its class.
 */
const progressEvent = (modelName: string): ModelClass<ProgressEventModel> =>
  defineModel(modelName, ProgressEventModel.fields, ProgressEventModel);

export const RebuildingProgressEventModel = progressEvent('RebuildingProgressEventModel');
export const PeerScanningProgressEventModel = progressEvent('PeerScanningProgressEventModel');
export const ReplayBlockProgressEventModel = progressEvent('ReplayBlockProgressEventModel');
export const GeneratingProgressEventModel = progressEvent('GeneratingProgressEventModel');
export const RollbackProgressEventModel = progressEvent('RollbackProgressEventModel');

/** The progress event of each status. */
const progresses = {
  [NodeStatus.REBUIDING]: {
    slot: 'rebuildingProgressEvent',
    model: RebuildingProgressEventModel,
    mode: ProgressMode.DETERMINATE,
  },
  [NodeStatus.PEER_SCANNING]: {
    slot: 'peerScanningProgressEvent',
    model: PeerScanningProgressEventModel,
    mode: ProgressMode.BUFFER,
  },
  [NodeStatus.REPLAY_BLOCK]: {
    slot: 'replayBlockProgressEvent',
    model: ReplayBlockProgressEventModel,
    mode: ProgressMode.BUFFER,
  },
  [NodeStatus.GENERATING]: {
    slot: 'generatingProgressEvent',
    model: GeneratingProgressEventModel,
    mode: ProgressMode.QUERY,
  },
  [NodeStatus.ROLLBACK]: {
    slot: 'rollbackProgressEvent',
    model: RollbackProgressEventModel,
    mode: ProgressMode.BUFFER,
  },
} as const;

const slot = (number: number, model: ModelClass<ProgressEventModel>) =>
  hidden(optional(message(number, model)));

export class NodeStatusModel extends defineModel('NodeStatusModel', {
  currentStatus: hidden(uint32(NODE_STATUS.currentStatus)),
  rebuildingProgressEvent: slot(NODE_STATUS.rebuildingProgressEvent, RebuildingProgressEventModel),
  peerScanningProgressEvent: slot(NODE_STATUS.peerScanningProgressEvent, PeerScanningProgressEventModel),
  replayBlockProgressEvent: slot(NODE_STATUS.replayBlockProgressEvent, ReplayBlockProgressEventModel),
  generatingProgressEvent: slot(NODE_STATUS.generatingProgressEvent, GeneratingProgressEventModel),
  rollbackProgressEvent: slot(NODE_STATUS.rollbackProgressEvent, RollbackProgressEventModel),
}) {
  get status(): NodeStatus {
    return this.currentStatus;
  }

  /** A change of the status removes the old progress and starts a new one. */
  set status(status: NodeStatus) {
    // Repeating the current status must keep the running progress. Without this check, its counts
    // would start again.
    if (status === this.currentStatus) return;
    this.currentStatus = status;
    // All slots are emptied, not just the previous one, because the `progressEvent` setter can
    // fill the slot of a status that isn't current.
    for (const { slot } of Object.values(progresses)) this[slot] = undefined;
    const { slot, model, mode } = progresses[status] ?? {};
    if (slot) this[slot] = new model({ mode });
  }

  /**
   * The class of the event selects the slot, not the current status. An event for another status
   * is stored, but `progress` doesn't show it. A plain `ProgressEventModel` or undefined matches
   * no class and changes nothing.
   */
  set progressEvent(event: ProgressEventModel | undefined) {
    const progress = Object.values(progresses).find(({ model }) => event instanceof model);
    if (progress) this[progress.slot] = event;
  }

  get progress(): { readonly status: NodeStatus; readonly progressEvent?: ProgressEventModel } {
    const { status } = this;
    const { slot } = progresses[status] ?? {};
    return { status, progressEvent: slot && this[slot] };
  }

  override assign(record: Readonly<Record<string, unknown>>): void {
    super.assign(record);
    if (!record['status']) return;
    // The status comes first: a change empties the slots and would remove an event that was stored
    // before it. The record's event then replaces the newly started one.
    this.status = record['status'] as NodeStatus;
    const { slot, model } = progresses[this.status] ?? {};
    if (slot && record['progressEvent']) this[slot] = model.fromObject(record['progressEvent']);
  }

  override toJSON() {
    const { status, progressEvent } = this.progress;
    return { status, progressEvent: progressEvent?.toJSON() };
  }
}
