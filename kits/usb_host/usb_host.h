// usb_host.h: the USB host stack: devices and their descriptors, pipes and transfers.
//
// A transfer is queued with RTUStartIO(). When it has ended, its message comes to the pipe's queue,
// and the buffer is the caller's again. Devices come and go in a thread of the stack, which runs
// the registered callback. A device's record stays valid after it has gone; its pipes then fail.
//
// Unless it says otherwise, a call returns 0 or more for success, or one of the errors.
#pragma once

#include <cstdint>

struct rtu_device;
struct rtu_pipe;
struct rtu_queue;
struct rtu_mutex;

enum rtu_error : int {
    RTU_ERROR_CANCELED = -18,
    RTU_ERROR_INVALID_PIPE = -19,
    RTU_ERROR_TIMEOUT = -21,
    RTU_ERROR_STALLED = -22,
    RTU_ERROR_DISCONNECTED = -23,
    RTU_ERROR_OVERFLOW = -24,  // the device sent more than the buffer takes
    RTU_ERROR_SYSTEM = -27,
};
// A text such as "I/O canceled", for 0 and for errors.
const char *RTUErrorText(int error);

// --- controllers

// Starts the only controller, whose capability registers are at `capability_base`. Register the
// callback before. The other arguments are ignored. Fails when it is called again.
int rtu_ehci_start(std::uint32_t capability_base, unsigned interrupt, std::uint32_t options);
// Suspend or resume the controller's port. `host` is the controller's index: 0.
int rtu_host_suspend(unsigned host);
int rtu_host_resume(unsigned host);

// --- devices

enum rtu_device_event : std::uint8_t { RTU_DEVICE_ATTACHED, RTU_DEVICE_DETACHED };
using rtu_device_callback = void (*)(rtu_device *device, std::uint8_t event);
// Called for every device, when it has come and when it has gone. Another call replaces the
// callback.
void RTURegisterCallback(rtu_device_callback callback);

struct __attribute__((packed)) rtu_device_descriptor {
    std::uint8_t bLength, bDescriptorType;
    std::uint16_t bcdUSB;
    std::uint8_t bDeviceClass, bDeviceSubClass, bDeviceProtocol, bMaxPacketSize0;
    std::uint16_t idVendor, idProduct, bcdDevice;
    std::uint8_t iManufacturer, iProduct, iSerialNumber, bNumConfigurations;
};
struct __attribute__((packed)) rtu_config_descriptor {
    std::uint8_t bLength, bDescriptorType;
    std::uint16_t wTotalLength;
    std::uint8_t bNumInterfaces, bConfigurationValue, iConfiguration, bmAttributes, bMaxPower;
};
struct __attribute__((packed)) rtu_interface_descriptor {
    std::uint8_t bLength, bDescriptorType, bInterfaceNumber, bAlternateSetting, bNumEndpoints;
    std::uint8_t bInterfaceClass, bInterfaceSubClass, bInterfaceProtocol, iInterface;
};
struct __attribute__((packed)) rtu_endpoint_descriptor {
    std::uint8_t bLength, bDescriptorType, bEndpointAddress, bmAttributes;
    std::uint16_t wMaxPacketSize;
    std::uint8_t bInterval;
};

// Each returns null when there is none. Indexes count from 0.
const rtu_device_descriptor *rtu_get_device_descriptor(const rtu_device *device);
const rtu_config_descriptor *rtu_get_config_descriptor(const rtu_device *device, unsigned index);
const rtu_interface_descriptor *rtu_get_interface_descriptor(const rtu_config_descriptor *config,
                                                             unsigned index);
const rtu_endpoint_descriptor *
rtu_get_endpoint_descriptor(const rtu_interface_descriptor *interface, unsigned index);

enum rtu_direction : std::uint8_t { RTU_CONTROL, RTU_OUT, RTU_IN };
rtu_direction rtu_endpoint_direction(const rtu_endpoint_descriptor *endpoint);
// The transfer types that the stack carries.
enum rtu_transfer_type : std::uint8_t { RTU_TYPE_CONTROL = 0, RTU_TYPE_BULK = 2 };
// The transfer type: bits 0 and 1 of `bmAttributes`.
std::uint8_t rtu_endpoint_type(const rtu_endpoint_descriptor *endpoint);

// Selects the configuration, if the device has none yet; `interface` is ignored. `callback` is
// called when the device has gone, and may be null.
int rtu_claim_interface(rtu_device *device, const rtu_config_descriptor *config,
                        const rtu_interface_descriptor *interface, rtu_device_callback callback);
// A driver's own pointer, one for each device and callback; null until it is set.
void RTUSetClientData(rtu_device *device, rtu_device_callback callback, void *data);
void *rtu_get_client_data(const rtu_device *device, rtu_device_callback callback);

// Called in a thread of the stack, when the suspended device wakes the host.
void rtu_set_remote_wakeup_callback(rtu_device *device, void (*callback)());

// --- pipes

// A null `endpoint` opens the control pipe. RTUStartIO() refuses more than `max_pending` transfers
// at a time.
rtu_pipe *rtu_open_pipe(rtu_device *device, const rtu_endpoint_descriptor *endpoint,
                        unsigned max_pending);
// Cancels the pending transfers; no messages come for them. What RTUIOWait() could still have taken
// is lost.
void rtu_close_pipe(rtu_pipe *pipe);
// Completions go to that queue, each as a pointer to an rtu_message, which the receiver frees. Call
// it before the first transfer.
void rtu_set_pipe_notification(rtu_pipe *pipe, rtu_queue *queue);

struct rtu_message {
    rtu_pipe *Pipe;
    int ErrorCode;         // 0 or an rtu_error
    void *Data;            // the buffer that RTUStartIO() was given
    std::uint32_t Length;  // the bytes transferred
};
void rtu_free_message(rtu_message *message);

// Queues a transfer. The buffer must stay until its message comes. `user` is ignored.
int RTUStartIO(rtu_pipe *pipe, void *buffer, std::uint32_t length, void *user = nullptr);
// For a pipe without a notification queue: take its next completion, and store the buffer in
// `data`. They return the bytes transferred or an error. With a time limit of 0 the call doesn't
// wait.
int RTUIOWait(rtu_pipe *pipe, void **data);
int RTUIOWaitTimed(rtu_pipe *pipe, void **data, std::uint32_t time_limit_ms);
// Every pending transfer completes with RTU_ERROR_CANCELED.
void rtu_cancel_io(rtu_pipe *pipe);

// Carries out a whole control transfer, of 4,096 bytes at most, and returns the bytes transferred
// or an error. Gives up after five seconds.
int RTUSendSetup(rtu_pipe *pipe, std::uint8_t bmRequestType, std::uint8_t bRequest,
                 std::uint16_t wValue, std::uint16_t wIndex, std::uint16_t wLength, void *data);

// --- memory, mutexes and queues

void *RTUSYSMalloc(std::uint32_t size);
void rtu_free(void *memory);

rtu_mutex *rtu_mutex_create(const char *name);
void rtu_mutex_lock(rtu_mutex *mutex);
void rtu_mutex_unlock(rtu_mutex *mutex);

// Messages are words that hold a number or a pointer. Sending waits for room; in an interrupt the
// message is lost when there is none.
rtu_queue *rtu_queue_create(const char *name, unsigned depth);
void rtu_queue_send(rtu_queue *queue, std::uintptr_t word);
std::uintptr_t rtu_queue_receive(rtu_queue *queue);
// Returns 0 when the time has run out.
std::uintptr_t rtu_queue_receive_timed(rtu_queue *queue, std::uint32_t time_limit_ms);
