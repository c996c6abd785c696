/** The record form of a user, as the device remembers it. */
export interface UserInfoAsset {
  readonly type: 'simple';
  readonly username: string | undefined;
  readonly serviceUri: string | undefined;
  readonly token?: string | undefined;
}

/** Who uses which configuration service; with a token once signed in. Any part may be missing. */
export class SimpleUserInfoModel {
  constructor(
    private readonly username?: string,
    private readonly serviceUri?: string,
    private readonly token?: string,
  ) {}

  readonly getUsername = (): string | undefined => this.username;
  /** The address to which the service's paths are appended. */
  readonly getServiceUri = (): string | undefined => this.serviceUri;
  readonly getToken = (): string | undefined => this.token;
  readonly getType = () => 'simple' as const;

  readonly toAsset = (): UserInfoAsset => ({
    type: this.getType(),
    username: this.username,
    serviceUri: this.serviceUri,
    token: this.token,
  });

  readonly withServiceUri = (serviceUri: string | undefined): SimpleUserInfoModel =>
    new SimpleUserInfoModel(this.username, serviceUri, this.token);
  readonly withToken = (token: string): SimpleUserInfoModel =>
    new SimpleUserInfoModel(this.username, this.serviceUri, token);
}
