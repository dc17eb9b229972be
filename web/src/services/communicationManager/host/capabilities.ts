/** What the user may be able to do in a communication, in the order in which the host is told. */
const CAPABILITY_FLAGS = [
  'ableToStartPresentation',
  'ableToStopPresentation',
  'ableToDeletePresentation',
  'ableToUploadDocument',
  'ableToNavigateInPresentation',
  'ableToManageMeetingRecording',
  'ableToAddIMParticipant',
  'ableToAddAudioParticipant',
  'ableToMakeAudioEscalation',
  'ableToMakeIMEscalation',
  'ableToAddVideo',
  'ableToDrop',
  'ableToDropParticipant',
  'ableToDropAllParticipants',
  'ableToHold',
  'ableToRetrieve',
  'ableToSwitchDevice',
  'ableToStartRecord',
  'ableToStopRecord',
  'ableToSendDTMF',
  'ableToTransfer',
  'ableToBlindTransfer',
  'ableToMerge',
  'ableToMuteParticipant',
  'ableToUnMuteParticipant',
  'ableToMakeNewCall',
  'ableToOverflowToVoiceMail',
  'ableToAskForCallBack',
] as const;

export type CapabilityFlag = (typeof CAPABILITY_FLAGS)[number];

const Flags = Object as unknown as new () => Record<CapabilityFlag, boolean>;

/** What the user can do in a communication now. Each flag is a member. */
export class Capabilities extends Flags {
  /** A flag has changed since the host was told. */
  updated?: boolean;

  constructor() {
    super();
    for (const flag of CAPABILITY_FLAGS) this[flag] = false;
  }

  write(flag: CapabilityFlag, value: boolean): void {
    if (this[flag] === value) return;
    this[flag] = value;
    this.updated = true;
  }

  /** Sets flags without noting that the host is to hear of a change. */
  force(value: boolean, ...flags: CapabilityFlag[]): void {
    for (const flag of flags) this[flag] = value;
  }

  /** The flags alone, for the host. */
  snapshot(): Record<CapabilityFlag, boolean> {
    return Object.fromEntries(CAPABILITY_FLAGS.map((flag) => [flag, this[flag]])) as Record<CapabilityFlag, boolean>;
  }
}
