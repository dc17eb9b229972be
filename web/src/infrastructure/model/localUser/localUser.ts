import { clear, keyedRecord, setNamedMember } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { joinList } from '../../formats/texts';
import { CBIXParser } from '../../formats/xmlRecord';
import { isGuestId } from '../../ids';
import type { CJebEventsDispatcher } from '../../jebEvents';
import { logger } from '../../logging';
import { continued, operation } from '../../operation';
import { type CQORServer, hear, type Value } from '../../server';
import type { Account, Device } from '../../ZUK/account';
import { askConferencing, type ConferencingAnswer } from '../conferencing';
import { CUser } from '../contacts';
import { fill } from '../fill';
import { type ErrorParams, getErrorHandler } from '../serverErrors';
import { type Avatar, avatarForm, readAvatars } from './avatars';
import { CUserPhones } from './phones';
import { CUserPreferences } from './preferences';

const EVENTS = {
  /** The server has told something of the user, maybe nothing new: whoever hears this event compares what matters to him. */
  onChange: event<[CLocalUser]>(),
  onAvatarAdd: event<[Avatar]>(),
  onAvatarDelete: event<[Avatar]>(),
  /** The session server has refused a request about the user's own data. */
  onError: event<[id: Value, params: ErrorParams]>(),
};

/** The user's data as long as the web services have told nothing of him. */
const UNKNOWN = {
  firstName: '',
  lastName: '',
  mainDevice: '',
  collaborationId: '',
  voiceMail: '',
  voiceMailType: '',
  type: 'UNKNOWN',
  clirMode: undefined,
};

/** What another program may tell of the user goes into the fields of these names. */
const EXTERNAL_DATA = [
  'loginName',
  'firstName',
  'name',
  'timezone',
  'officePhone',
  'companyMobile',
  'userType',
  'collaborationId',
];

/** The blocks of the conferencing interface's answers that hold the avatars. */
const AVATAR_SETTINGS = 'user;user_avatars';
/** The conferencing interface's request that changes the user's settings. */
const USER_SETTINGS = 'bix_user_settings';

const parser = new CBIXParser();

/** The signed-in user, as the session server and the web services know him. */
export class CLocalUser extends CEventDispatcher<typeof EVENTS> {
  /** The session server's record of him, new with each session. */
  userInfo = new CUser();
  readonly prefs: CUserPreferences;
  readonly phones: CUserPhones;
  // What follows comes from his account at the web services.
  firstName = UNKNOWN.firstName;
  lastName = UNKNOWN.lastName;
  /** The id of the main device. */
  mainDevice = UNKNOWN.mainDevice;
  collaborationId = UNKNOWN.collaborationId;
  devices: Device[] = [];
  voiceMail = UNKNOWN.voiceMail;
  voiceMailType = UNKNOWN.voiceMailType;
  /** The kind of user, such as "PYX". The session server may tell it, too. */
  type = UNKNOWN.type;
  clirMode: string | undefined;
  /** The pictures that he has to choose from, in the server's order. */
  readonly avatars: Avatar[] = [];
  readonly avatarIds = keyedRecord<Avatar>();
  readonly #server: CQORServer;
  #avatarBase = '';
  #endSession = () => {};

  constructor(server: CQORServer, jebEvents: CJebEventsDispatcher) {
    super(EVENTS);
    this.#server = server;
    this.prefs = new CUserPreferences(server);
    this.phones = new CUserPhones(server);
    hear(this, server, {
      Initialize: (_build, username) => this.#beginSession(username),
      SetAvatarBase: (baseUrl) => {
        this.#avatarBase = baseUrl;
      },
      AddAvatar: (id, link) => this.#onAvatarPushed(id, link),
      DeleteAvatar: (id) => this.#onAvatarDeleted(id),
    });
    getErrorHandler(server).subscribe(this, 'onLocalUserError', (id, params) => this.dispatch('onError', [id, params]));
    this.prefs.subscribe(this, 'onSettingsChange', ({ screen_name }) => {
      if (!this.prefs.settingsChanged('screen_name')) return true;
      this.userInfo.alias = screen_name;
      this.userInfo.updateDisplayName();
      return this.#announceChange();
    });
    jebEvents.subscribe(this, 'onDeviceStateModified', ({ loginName, deviceId, state }) => {
      const device = this.devices.filter(({ id }) => id === deviceId).at(-1);
      if (loginName !== this.userInfo.loginName || !device) return true;
      device.state = state;
      return this.#announceChange();
    });
    server.user.onReplaced(this, () => {
      this.#endSession();
      this.userInfo = new CUser();
      Object.assign(this, UNKNOWN);
      this.devices = [];
      this.avatars.length = 0;
      clear(this.avatarIds);
      this.#avatarBase = '';
    });
  }

  get logCategory(): string {
    return logger.Category.localUser;
  }

  /** Takes the web services' account over. In the session server's record (`userInfo`) it replaces only what isn't empty. */
  @operation()
  setZukUserInfo(account: Account | undefined): void {
    if (!account) return;
    const { devicesList: devices, userType: type } = account;
    fill(
      this,
      { ...account, devices, type },
      {
        always: [
          'firstName',
          'lastName',
          'mainDevice',
          'collaborationId',
          'devices',
          'voiceMail',
          'voiceMailType',
          'type',
        ],
        given: ['clirMode'],
      },
    );
    fill(this.userInfo, account, {
      held: ['loginName', 'firstName', 'lastName', 'displayName', 'email', 'collaborationId'],
    });
  }

  /** Sends entries of the presence, such as `_user` and `_user_note`. They come back as a change. */
  @operation()
  setPresence(presence: Readonly<Record<string, string>>, failed?: () => void): void {
    this.userInfo.presence.setPresence(presence, this.#server, failed);
  }

  @operation()
  updateAvatarList(callback?: (avatars: readonly Avatar[]) => void): void {
    this.#ask('bix', { settings: AVATAR_SETTINGS }, (avatars) => {
      this.#takeAvatars(avatars);
      callback?.(this.avatars);
    });
  }

  /** Makes an avatar the current one. The picture comes back with the presence. */
  @operation()
  setAvatar(id: string): void {
    this.#ask(USER_SETTINGS, { avatar: id }, (avatars) => {
      logger.debug(this.logCategory, `The avatar ${id} was ${avatars ? 'set' : 'not set, for want of an answer'}`);
    });
  }

  @operation()
  deleteAvatar(avatars: readonly Pick<Avatar, 'id'>[]): void {
    const avatar_id = joinList(avatars.map(({ id }) => id));
    const parameters = { avatar_action: 'delete', avatar_id, settings: AVATAR_SETTINGS };
    this.#ask(USER_SETTINGS, parameters, (left) => this.#takeAvatars(left, true));
  }

  /** Adds a picture: a file, a "data:" URL or a link. */
  @operation()
  uploadAvatar(file: File | string, makeCurrent = false): void {
    const { form, name } = avatarForm(file, makeCurrent);
    const shown = typeof file === 'string' ? '[data]' : encodeURIComponent(name);
    const current = makeCurrent ? `&avatar=${encodeURIComponent(name)}` : '';
    this.#server.log(`/cgi-bin/${USER_SETTINGS}?avatar_file=${shown}${current}&settings=${AVATAR_SETTINGS}`);
    const onAnswer = (text: string, success: boolean) => {
      if (success) this.#takeAvatars(readAvatars(parser.parseToDOM(text)));
    };
    this.#server.sendForm(continued(this, onAnswer), USER_SETTINGS, form);
  }

  /** Gives a guest of a conference his picture there. */
  @operation()
  uploadAvatarForAnonymous(file: File, anonymousUserId: string, callId: string, owner: string): void {
    const form = new FormData();
    const fields = {
      callid: callId,
      owner: anonymousUserId,
      proxyUser: owner,
      display: 'json',
      mode: 'attach',
      action: 'attach',
      uploadType: 'avatar',
    };
    for (const [name, value] of Object.entries(fields)) form.append(name, value);
    form.append('file', file);
    this.#server.sendForm(() => {}, 'buddies_attach', form);
  }

  #announceChange(): boolean {
    this.dispatch('onChange', [this]);
    return true;
  }

  /** Begins a new record of the user, which takes only the messages about the user id of this session. */
  #beginSession(username = ''): void {
    const user = new CUser(username);
    this.userInfo = user;
    this.#announceChange();
    this.#endSession();
    this.#endSession = hear(
      this,
      this.#server,
      {
        UpdateBuddy: (userid, presence, alias, attributes) => {
          user.updateBuddy(userid, presence, alias, attributes);
          this.#announceChange();
        },
        UpdatePresence: (_userid, ...pairs) => {
          user.updatePresence(pairs);
          this.#announceChange();
        },
        UpdateBuddyData: (_userid, _source, ...pairs) => {
          // The names that directories give the data are left out: a directory may know him under another login.
          user.updateData(pairs, {});
          const { userType } = user.zukData;
          if (typeof userType === 'string') this.type = userType;
          this.#announceChange();
        },
        SetUserDataExternal: (_source, ...pairs) => {
          user.zukData.updateSettings(pairs);
          for (const name of EXTERNAL_DATA) {
            if (Object.hasOwn(user.zukData, name)) setNamedMember(user, name, user.zukData[name]);
          }
          this.#announceChange();
        },
      },
      { about: username },
    );
  }

  /** Asks the conferencing interface. `take` gets the avatars that the answer lists, and undefined without an answer. */
  #ask(action: string, parameters: Record<string, string>, take: (avatars: Avatar[] | undefined) => void): void {
    const onAnswer = (answer: ConferencingAnswer<Avatar[]>) => {
      const listed = 'data' in answer ? answer.data : undefined;
      take(answer.outcome === 'unanswered' ? undefined : (listed ?? []));
    };
    askConferencing(this.#server, action, parameters, readAvatars, continued(this, onAnswer));
  }

  /** Takes the server's list in place of the known one. An empty list doesn't say that the avatars have gone. */
  #takeAvatars(listed: readonly Avatar[] | undefined, afterDeletion = false): void {
    this.avatars.length = 0;
    if (!listed) logger.error(this.logCategory, 'The avatars could not be read : no answer');
    if (!listed?.length) return;
    for (const avatar of listed) {
      const isNew = !this.avatarIds[avatar.id];
      this.#file(avatar);
      if (isNew && !afterDeletion) this.dispatch('onAvatarAdd', [avatar]);
    }
    const ids = new Set(listed.map(({ id }) => id));
    for (const [id, avatar] of Object.entries(this.avatarIds)) {
      if (ids.has(id)) continue;
      delete this.avatarIds[id];
      this.dispatch('onAvatarDelete', [avatar]);
    }
  }

  #file(avatar: Avatar): void {
    this.avatars.push(avatar);
    this.avatarIds[avatar.id] = avatar;
  }

  #onAvatarPushed(id: string, link: string | undefined): void {
    const isGuest = isGuestId(this.userInfo.userid);
    if (!link && !this.#avatarBase && !isGuest) {
      logger.info(this.logCategory, `AddAvatar can not find url of avatar file : ${id}`);
      return;
    }
    const avatar = { id, url: link || `${this.#avatarBase}/${id}` };
    this.#drop(id);
    this.#file(avatar);
    this.dispatch('onAvatarAdd', [avatar]);
  }

  #onAvatarDeleted(id: string): void {
    const avatar = this.avatarIds[id];
    if (avatar) {
      this.dispatch('onAvatarDelete', [avatar]);
      delete this.avatarIds[id];
    } else logger.warn(this.logCategory, `DeleteAvatar : there is no avatar ${id}`);
    this.#drop(id);
  }

  /** Takes an avatar out of the list, also before a known one is added again: the list would hold it twice. */
  #drop(id: string): void {
    for (let at = this.avatars.length - 1; at >= 0; at--) if (this.avatars[at]?.id === id) this.avatars.splice(at, 1);
  }
}
